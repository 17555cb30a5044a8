/** How many pictures can be sent with feedback, and the maximum size of each. */
export const FEEDBACK_IMAGES = { most: 4, bytes: 5 * 1024 * 1024 } as const
/** How many bytes at the start of a file are needed to detect the type of a picture. */
export const IMAGE_HEAD_BYTES = 12

export type FeedbackImageType = 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp'
/** `head` is the beginning of the file or all of it. `size` is in bytes. */
type OfferedImage = { head: Uint8Array; name: string; size: number }

const PNG = [137, 80, 78, 71, 13, 10, 26, 10]
const JPEG = [255, 216, 255]

function imageTypeOf(bytes: Uint8Array): FeedbackImageType | undefined {
  const begins = (signature: readonly number[]) => signature.every((byte, index) => bytes[index] === byte)
  const letters = (from: number, to: number) => String.fromCharCode(...bytes.subarray(from, to))
  if (begins(PNG)) return 'image/png'
  if (begins(JPEG)) return 'image/jpeg'
  if (['GIF87a', 'GIF89a'].includes(letters(0, 6))) return 'image/gif'
  return letters(0, 4) === 'RIFF' && letters(8, 12) === 'WEBP' ? 'image/webp' : undefined
}

/**
 * Returns which files can be added to feedback with `attached` pictures, and a message to the person about each of the others. The window
 * checks this when files are attached, and the main process again before they are sent.
 */
export function checkFeedbackImages<Offered extends OfferedImage>(
  attached: number,
  files: readonly Offered[],
): { accepted: (Offered & { type: FeedbackImageType })[]; problems: string[] } {
  const accepted: (Offered & { type: FeedbackImageType })[] = []
  const problems: string[] = []
  for (const file of files) {
    const type = imageTypeOf(file.head)
    if (!type) problems.push(`“${file.name}” isn’t an image, so we left it out. You can attach PNG, JPEG, WebP or GIF.`)
    else if (file.size > FEEDBACK_IMAGES.bytes) problems.push(`“${file.name}” is over 5 MB, so we left it out.`)
    else if (attached + accepted.length >= FEEDBACK_IMAGES.most)
      problems.push(`You can attach up to 4 images, so we left out “${file.name}”.`)
    else accepted.push({ ...file, type })
  }
  return { accepted, problems }
}
