const COVER_MAX_PX = 1400;
const QUALITY = 0.8;

/** A cover is stored inside the canvas and written with every save, so it has to be small. */
export async function readCover(file: File): Promise<string> {
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, COVER_MAX_PX / Math.max(picture.width, picture.height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(picture.width * scale);
  canvas.height = Math.ceil(picture.height * scale);
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  return canvas.toDataURL('image/webp', QUALITY);
}
