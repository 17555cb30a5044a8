/**
 * Encodes a canvas as PNG, rejecting when `toBlob` gives null.
 */
export const pngOf = (canvas: HTMLCanvasElement): Promise<Blob> =>
  new Promise((resolve, reject) =>
    canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error("The picture couldn't be made"))), 'image/png'),
  )
