// The shaders of the light: a glass ball with mist and ribbons of light, a halo and three rings.

export const VERTEX = `
attribute vec2 place;
void main() { gl_Position = vec4(place, 0.0, 1.0); }`;

export const FRAGMENT = `
precision highp float;
uniform float size, clock, energy, level, failure, daylight;

const vec3 CYAN = vec3(0.35, 0.92, 1.0);

float hash(vec3 p) {
  p = fract(p * 0.3183099 + 0.1) * 17.0;
  return fract(p.x * p.y * p.z * (p.x + p.y + p.z));
}
float noise(vec3 p) {
  vec3 i = floor(p), f = fract(p);
  f = f * f * (3.0 - 2.0 * f);
  vec2 o = vec2(0.0, 1.0);
  return mix(
    mix(mix(hash(i), hash(i + o.yxx), f.x), mix(hash(i + o.xyx), hash(i + o.yyx), f.x), f.y),
    mix(mix(hash(i + o.xxy), hash(i + o.yxy), f.x), mix(hash(i + o.xyy), hash(i + o.yyy), f.x), f.y),
    f.z);
}
float soft(vec3 p) { return 0.62 * noise(p) + 0.27 * noise(p * 2.07 + 5.3) + 0.11 * noise(p * 4.1 + 9.7); }
mat2 turned(float by) { float c = cos(by), s = sin(by); return mat2(c, s, -s, c); }

vec3 ribbons(vec3 n, vec3 from, vec3 to, vec3 highlight) {
  vec3 sum = vec3(0.0);
  float a = 0.2 + 0.07 * energy + 0.2 * level;
  n.xz = turned(0.22 * clock) * n.xz;
  for (int band = 0; band < 6; band++) {
    float k = float(band);
    if (band > 0) { n.xy = turned(0.62) * n.xy; n.yz = turned(0.41) * n.yz; }
    float off = n.y - a * sin(2.3 * n.x + (0.5 + 0.07 * k) * clock + 2.1 * k)
      - 0.5 * a * sin(4.1 * n.z - 0.7 * clock + 1.3 * k);
    float d = abs(off);
    float along = mix(0.35, 1.0, smoothstep(-0.7, 0.7, sin(1.7 * n.x + 1.9 * k + 0.45 * clock)));
    vec3 color = mix(from, to, 0.5 + 0.5 * sin(1.5 * n.x + 2.4 * k));
    float sheet = 0.23 * exp(-(off > 0.0 ? 4.6 : 15.0) * d);
    float line = 0.011 / (d + 0.011) * (0.62 + 0.4 * energy + level);
    sum += along * (color * sheet + mix(color, highlight, 0.6) * line);
  }
  return sum;
}

vec3 ring(vec2 p, float radius, float flatness, float tilt, float speed, vec3 color, float body) {
  vec2 q = turned(-tilt) * p;
  vec2 e = vec2(q.x, q.y / flatness);
  float r = max(length(e), 0.001);
  // the distance to the ring: dividing by the slope of r makes the ring's line equally wide all around
  float d = abs(r - radius) / max(length(vec2(q.x, q.y / (flatness * flatness))) / r, 0.001);
  float h = fract((atan(e.y, e.x) + speed * clock) / 6.2831853);
  float trail = pow(h, 5.0) * (1.0 - smoothstep(0.985, 1.0, h));
  float shine = exp(-170.0 * d) * (0.16 + 1.5 * trail) + 0.38 * trail * exp(-26.0 * d);
  return color * shine * (q.y > 0.0 ? 1.0 - body : 1.0);
}

void main() {
  vec2 p = (gl_FragCoord.xy / size * 2.0 - 1.0) * 2.1;
  float r = length(p), angle = atan(p.y, p.x);
  vec2 way = p / max(r, 0.001);
  vec3 deep = mix(vec3(0.02, 0.035, 0.16), vec3(0.16, 0.02, 0.04), failure);
  vec3 blue = mix(vec3(0.16, 0.36, 1.0), vec3(1.0, 0.22, 0.25), failure);
  vec3 violet = mix(vec3(0.52, 0.22, 1.0), vec3(0.9, 0.2, 0.4), failure);
  vec3 cyan = mix(CYAN, vec3(1.0, 0.62, 0.5), failure);

  float R = 1.0 + 0.012 * sin(1.3 * clock) + 0.1 * level
    + (noise(vec3(1.6 * way, 0.55 * clock)) - 0.5) * (0.02 + 0.015 * energy + 0.09 * level);
  float body = 1.0 - smoothstep(R - 0.012, R + 0.012, r);

  vec3 ball = vec3(0.0);
  if (r < R + 0.02) {
    vec2 flat2 = p / R;
    vec3 n = vec3(flat2, sqrt(max(0.0, 1.0 - dot(flat2, flat2))));
    float mist = soft(1.3 * n + vec3(0.1, -0.07, 0.05) * clock);
    ball = deep + mix(blue, violet, smoothstep(0.3, 0.7, mist)) * (0.04 + 0.26 * mist);
    ball += ribbons(n, blue, violet, cyan);
    ball += 0.38 * ribbons(vec3(n.xy * 0.86, -n.z), violet, blue, blue);
    ball += mix(blue, vec3(1.0), 0.6) * exp(-7.0 * r * r) * (0.34 + 0.25 * energy + 0.8 * level);
    ball *= 0.7 + 0.4 * n.z;
    float edge = 1.0 - n.z;
    ball += mix(blue, cyan, 0.5 + 0.5 * sin(2.0 * angle + 0.6 * clock)) * pow(edge, 2.6) * 1.25;
    ball += violet * pow(edge, 6.0) * 0.7;
    float glint = max(0.0, dot(n, normalize(vec3(-0.45, 0.62, 0.65))));
    ball += vec3(0.85, 0.93, 1.0) * pow(glint, 42.0) * 0.55;
    ball *= body;
  }

  float o = max(0.0, r - R);
  float rays = 0.75 + 0.5 * noise(vec3(2.4 * way, 0.35 * clock));
  vec3 around = mix(blue, violet, 0.5 + 0.5 * sin(angle + 0.3 * clock))
    * (0.42 * rays * exp(-3.4 * o) + 0.5 * exp(-16.0 * o))
    * (1.0 + 0.5 * energy + 1.4 * level) * (1.0 - body) * (1.0 - smoothstep(1.35, 2.08, r));
  around += (0.8 + 0.4 * energy) * (
    ring(p, 1.42, 0.34, 0.42, 0.9 + energy, cyan, body) +
    ring(p, 1.62, 0.28, -0.55, -(0.6 + 0.7 * energy), violet * 1.3, body) +
    ring(p, 1.52, 0.16, 1.2, 0.45 + 0.5 * energy, blue * 1.3, body));

  vec3 color = ball / (1.0 + 0.28 * ball) + around;
  if (max(color.r, max(color.g, color.b)) > 0.004)
    color += (hash(vec3(gl_FragCoord.xy, fract(clock))) - 0.5) / 200.0;
  float glow = max(around.r, max(around.g, around.b)) * (daylight > 0.5 ? 0.8 : 1.0);
  float alpha = clamp(max(body, glow), 0.0, 1.0);
  color = clamp(color, 0.0, 1.0) * (1.0 - 0.5 * daylight * (1.0 - body) * (1.0 - alpha));
  gl_FragColor = vec4(color, alpha);
}`;
