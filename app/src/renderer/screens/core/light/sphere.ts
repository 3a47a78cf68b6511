// The Core's light, drawn with WebGL. Without WebGL the sphere drawn with CSS stays.
import { FRAGMENT, VERTEX } from './shader.ts';

interface Look {
  clock: number;
  energy: number;
  level: number;
  failure: number;
  daylight: number;
}

const MOST_PIXELS_EACH = 1.75;
/** Without a graphics card each pixel costs the page time, so the light is smaller and moves less often. */
const SOFTWARE = /swiftshader|llvmpipe|software|basic render/i;
const SOFTWARE_SIDE = 150;
const SOFTWARE_PAUSE_MS = 250;

export type Sphere = NonNullable<ReturnType<typeof openSphere>>;

export function openSphere(orb: HTMLElement) {
  const canvas = document.createElement('canvas');
  canvas.className = 'core-orb-gl';
  const gl = canvas.getContext('webgl2', {
    alpha: true,
    premultipliedAlpha: true,
    antialias: false,
    powerPreference: 'low-power',
  });
  const program = gl && buildProgram(gl);
  if (!program) return undefined;
  const inputs = new Map(
    ['size', 'clock', 'energy', 'level', 'failure', 'daylight'].map((name) => [
      name,
      gl.getUniformLocation(program, name),
    ]),
  );
  const info = gl.getExtension('WEBGL_debug_renderer_info');
  const isSoftware = SOFTWARE.test(String(gl.getParameter(info?.UNMASKED_RENDERER_WEBGL ?? gl.RENDERER)));
  let drawnAt = -Infinity;
  const firstDrawn = drawUnseen(gl);

  function end() {
    canvas.remove();
    orb.classList.remove('gl');
    gl?.getExtension('WEBGL_lose_context')?.loseContext();
  }

  let isLost = false;
  canvas.addEventListener('webglcontextlost', () => {
    isLost = true;
    end();
  });

  return {
    end,
    /** Returns false while the first frame isn't ready yet: then call this again. */
    draw(look: Look): boolean {
      if (isLost) return true;
      if (!canvas.isConnected) {
        if (!firstDrawn()) return false;
        orb.append(canvas);
        orb.classList.add('gl');
      }
      if (isSoftware && performance.now() - drawnAt < SOFTWARE_PAUSE_MS) return true;
      drawnAt = performance.now();
      const wanted = Math.max(
        2,
        Math.round(canvas.clientWidth * Math.min(devicePixelRatio, MOST_PIXELS_EACH)),
      );
      const side = isSoftware ? Math.min(wanted, SOFTWARE_SIDE) : wanted;
      if (canvas.width !== side) canvas.width = canvas.height = side;
      gl.viewport(0, 0, side, side);
      for (const [name, value] of Object.entries({ size: side, ...look }))
        gl.uniform1f(inputs.get(name)!, value);
      gl.drawArrays(gl.TRIANGLES, 0, 3);
      return true;
    },
  };
}

/**
 * Draws the first frame before the canvas is in the page, and returns a function that tells whether that frame is done.
 * Without a graphics card it takes half a second, during which a page that already has the canvas can't be repainted.
 */
function drawUnseen(gl: WebGL2RenderingContext) {
  gl.drawArrays(gl.TRIANGLES, 0, 3);
  const drawn = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0); // null if the context is lost
  gl.flush();
  return () => !drawn || gl.getSyncParameter(drawn, gl.SYNC_STATUS) === gl.SIGNALED;
}

function buildProgram(gl: WebGL2RenderingContext) {
  const program = gl.createProgram();
  for (const [kind, source] of [
    [gl.VERTEX_SHADER, VERTEX],
    [gl.FRAGMENT_SHADER, FRAGMENT],
  ] as const) {
    const stage = gl.createShader(kind);
    if (!stage) return undefined;
    gl.shaderSource(stage, source);
    gl.compileShader(stage);
    if (!gl.getShaderParameter(stage, gl.COMPILE_STATUS)) {
      console.warn('core orb', gl.getShaderInfoLog(stage));
      return undefined;
    }
    gl.attachShader(program, stage);
  }
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) return undefined;
  gl.useProgram(program);
  // one triangle that covers the canvas
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(gl.ARRAY_BUFFER, Float32Array.of(-1, -1, 3, -1, -1, 3), gl.STATIC_DRAW);
  const place = gl.getAttribLocation(program, 'place');
  gl.enableVertexAttribArray(place);
  gl.vertexAttribPointer(place, 2, gl.FLOAT, false, 0, 0);
  return program;
}
