/*
 * Turns files and captures into pictures that can be attached to feedback. Captures are first read
 * into PNG files, then share one path with plain files: check the first bytes, strip hidden data,
 * add an id and a data URL. Refusals come back as messages beside the accepted pictures. A plain
 * file whose bytes can't be read rejects the whole call instead.
 */
import type { Capture } from '../../../shared/captures.ts'
import { checkFeedbackImages, IMAGE_HEAD_BYTES } from '../../../shared/problem-reports/feedback-images.ts'
import { readPicture } from './band.ts'
import type { AttachedImage } from './draft.ts'
import { pictureAlone } from './picture-alone.ts'

/** The pictures that are accepted, and a message to the person about each of the others. */
export type OfferedImages = { images: AttachedImage[]; problems: string[] }

/** `already` is the number of pictures that are attached. */
export const offerImages = (already: number, files: readonly File[]): Promise<OfferedImages> =>
  offer(
    already,
    files.map((file) => ({ file })),
  )

/** Does the same for captures. Leaves out any that can't be read. */
export async function offerCaptures(already: number, captures: readonly Capture[]): Promise<OfferedImages> {
  // One unreadable capture must not reject the others. The results keep the order of `captures`,
  // which the lookup by index below relies on.
  const read = await Promise.allSettled(captures.map(async (capture) => ({ capture, file: await readCapture(capture) })))
  const offered = await offer(
    already,
    read.flatMap((each) => (each.status === 'fulfilled' ? [each.value] : [])),
  )
  const unread = captures.filter((_, index) => read[index].status === 'rejected')
  return {
    images: offered.images,
    problems: [...unread.map(({ name }) => `Couldn’t read “${name}”, so we left it out.`), ...offered.problems],
  }
}

async function offer(already: number, given: readonly { capture?: Capture; file: File }[]): Promise<OfferedImages> {
  // Reads only the start of each file here, so that refused files are never loaded whole.
  const files = await Promise.all(
    given.map(async ({ capture, file }) => ({
      capture,
      file,
      head: new Uint8Array(await file.slice(0, IMAGE_HEAD_BYTES).arrayBuffer()),
      name: file.name || 'Pasted image',
      size: file.size,
    })),
  )
  const { accepted, problems } = checkFeedbackImages(already, files)
  const images = await Promise.all(
    accepted.map(async ({ capture, file: offered, name, type }) => {
      // `pictureAlone` returns pieces, which `File` joins. The size is therefore taken from this
      // new file, not from the one that was checked.
      const file = new File(pictureAlone(new Uint8Array(await offered.arrayBuffer()), type), name, { type })
      return { id: crypto.randomUUID(), name, size: file.size, file, src: await readDataUrl(file), ...(capture && { capture }) }
    }),
  )
  return { images, problems }
}

const readCapture = async (capture: Capture): Promise<File> => new File([await readPicture(capture)], capture.name, { type: 'image/png' })

/**
 * `readAsDataURL` always yields a string, which is why the cast holds.
 */
export function readDataUrl(file: File): Promise<string> {
  const reader = new FileReader()
  return new Promise((resolve, reject) => {
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error ?? new Error("The image couldn't be read"))
    reader.readAsDataURL(file)
  })
}
