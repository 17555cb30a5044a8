import { lastingAddress } from '../../../../shared/lasting-addresses.ts'

/** In pixels. It fills a printed page, and a photo of this size takes a few hundred kilobytes. */
const LONGEST_SIDE = 1600
/** In pixels. Word processors cut off what is larger than a page. */
const [PAGE_WIDTH, PAGE_HEIGHT] = [600, 850]
/** In characters. Pictures beyond it keep only the addresses of their files. */
const MAX_DATA = 20_000_000

/**
 * Puts the pictures that the window shows into copied HTML as data. Few programs load a picture from the address of a file, and nothing that
 * is sent elsewhere can. `data-file` still says which file it is, for this app's own documents.
 */
export function withPictures(html: string): string {
  if (!/<img\b[^>]*\ssrc="file:/i.test(html)) return html
  const shown = new Map(Array.from(document.images, (image) => [lastingAddress(image.src), image]))
  let room = MAX_DATA
  return html.replace(/(<img\b[^>]*\s)src="(file:[^"]*)"(?=([^>]*))/gi, (tag, start: string, address: string, rest: string) => {
    const image = room > 0 ? shown.get(address) : undefined
    const data = image && dataOf(image, /\.(?:jpe?g|hei[cf])$/i.test(address))
    if (!data) return tag
    room -= data.length
    const width = /\swidth=/i.test(start + rest) ? '' : ` width="${widthOnPage(image)}"`
    return `${start}src="${data}" data-file="${address}"${width}`
  })
}

function widthOnPage({ naturalHeight, naturalWidth, width }: HTMLImageElement): number {
  return Math.round(Math.min(width || naturalWidth, PAGE_WIDTH, (PAGE_HEIGHT * naturalWidth) / naturalHeight))
}

/** Undefined if the picture hasn't loaded, or if it was loaded without the right to read it. */
function dataOf(image: HTMLImageElement, isPhoto: boolean): string | undefined {
  const { naturalHeight, naturalWidth } = image
  const scale = Math.min(1, LONGEST_SIDE / Math.max(naturalWidth, naturalHeight))
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(naturalWidth * scale)
  canvas.height = Math.round(naturalHeight * scale)
  if (!image.complete || !canvas.width || !canvas.height) return undefined
  try {
    canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL(isPhoto ? 'image/jpeg' : 'image/png', 0.85)
  } catch {
    // It comes from another origin.
    return undefined
  }
}
