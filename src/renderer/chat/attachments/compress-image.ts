/** Models look at no more than this, and a canvas has its limits. */
const LONGEST_EDGE = 4096;
const ATTEMPTS = 6;

/**
 * The picture in at most `targetBytes`, perhaps under another name and type.
 * Fails with "image-decode-failed" or "image-uncompressible".
 */
export async function compressImageToFit(file: File, targetBytes: number): Promise<File> {
  // Only the first frame of an animation would be left.
  if (await isAnimatedGif(file)) throw new Error('image-uncompressible');
  const bitmap = await createImageBitmap(file).catch((cause) => {
    throw new Error('image-decode-failed', { cause });
  });
  try {
    let scale = Math.min(1, LONGEST_EDGE / Math.max(bitmap.width, bitmap.height));
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const blob = await encode(bitmap, scale);
      if (blob.size <= targetBytes)
        return new File([blob], `${file.name.replace(/\.\w+$/, '')}.jpg`, { type: blob.type });
      scale *= 0.9 * Math.sqrt(targetBytes / blob.size);
    }
    throw new Error('image-uncompressible');
  } finally {
    bitmap.close();
  }
}

function encode(bitmap: ImageBitmap, scale: number): Promise<Blob> {
  const scaled = (length: number) => Math.max(1, Math.round(length * scale));
  const canvas = new OffscreenCanvas(scaled(bitmap.width), scaled(bitmap.height));
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('image-uncompressible');
  pen.fillStyle = 'white'; // What is transparent would turn black, and dark text on it unreadable.
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob({ type: 'image/jpeg', quality: 0.88 });
}

/** By the block that makes it loop, which stands behind the colour table. */
async function isAnimatedGif(file: File): Promise<boolean> {
  return file.type.toLowerCase() === 'image/gif' && (await file.slice(0, 2048).text()).includes('NETSCAPE2.0');
}
