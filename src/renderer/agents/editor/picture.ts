/** Pictures travel with every list of profiles, so they are kept no larger than they are ever shown. */
const AVATAR_PX = 128;

/** The middle square of a picture, scaled down, as a data URL. Rejects for a file that is no picture. */
export async function scaledAvatar(file: Blob): Promise<string> {
  const picture = await createImageBitmap(file);
  try {
    const side = Math.min(picture.width, picture.height);
    const size = Math.min(side, AVATAR_PX);
    const canvas = Object.assign(document.createElement('canvas'), { width: size, height: size });
    const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(picture, (picture.width - side) / 2, (picture.height - side) / 2, side, side, 0, 0, size, size);
    return canvas.toDataURL('image/webp', 0.9);
  } finally {
    picture.close();
  }
}
