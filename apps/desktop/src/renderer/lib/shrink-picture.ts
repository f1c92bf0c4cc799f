const QUALITY = 0.8;

/** For pictures that are stored inside a record, which is written whole with every save. Answers a data URL. */
export async function shrinkPicture(file: Blob, longestEdge: number): Promise<string> {
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, longestEdge / Math.max(picture.width, picture.height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(picture.width * scale);
  canvas.height = Math.ceil(picture.height * scale);
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  return canvas.toDataURL('image/webp', QUALITY);
}
