// Scales and encodes pictures for the main process, which first asks for a picture's size and then sets the new size.
const pictures = new Map();

globalThis.readPicture = async (address, part) => {
  const whole = await createImageBitmap(await (await fetch(address)).blob());
  const { width, height } = whole;
  const area = [part.x * width, part.y * height, part.width * width, part.height * height].map(Math.round);
  pictures.set(address, { whole, area });
  return { width: area[2], height: area[3] };
};

globalThis.joinPictures = async (name, parts, height) => {
  let surface, context;
  for (const { address, y } of parts) {
    const part = await createImageBitmap(await (await fetch(address)).blob());
    surface ??= new OffscreenCanvas(part.width, height);
    context ??= surface.getContext('2d');
    context.drawImage(part, 0, y);
    part.close();
  }
  const { width } = surface;
  pictures.set(name, { whole: surface.transferToImageBitmap(), area: [0, 0, width, height] });
  return { width, height };
};

globalThis.encodePicture = (address, { width, height }, type, quality) => {
  const { whole, area } = pictures.get(address);
  pictures.delete(address);
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (type === 'image/jpeg') {
    context.fillStyle = 'white'; // otherwise transparent parts become black
    context.fillRect(0, 0, width, height);
  }
  context.imageSmoothingQuality = 'high';
  context.drawImage(whole, ...area, 0, 0, width, height);
  whole.close();
  // `toBlob` would take a second longer in a hidden page
  return canvas.toDataURL(type, quality / 100).split(',')[1];
};
