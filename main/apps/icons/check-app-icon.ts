import type { OwnIcon } from './own-icon.ts'

const LIMIT = 1024 * 1024
/** In pixels: the largest size at which an app is shown, on a double-density screen. */
const MIN_PNG_SIZE = 128
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])

/**
 * Checks whether a file can be an app's icon, and returns its file name. The error completes the sentence "<file> cannot be <app>'s icon:
 * ".
 */
export function checkAppIcon(bytes: Uint8Array): Pick<OwnIcon, 'fileName'> | { error: string } {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (file.length > LIMIT) return { error: `the icon is ${Math.round(file.length / 1024)} KB; keep it under 1 MB.` }
  if (file.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) return checkPng(file)
  const tag = /<svg(?=[\s>/])[^>]*/i.exec(file.toString())?.[0]
  return tag === undefined ? { error: 'the file is neither a PNG nor an SVG.' } : checkSvg(tag)
}

function checkPng(file: Buffer) {
  if (file.length < 24) return { error: 'the PNG is cut off.' }
  const [width, height] = [file.readUInt32BE(16), file.readUInt32BE(20)]
  if (width !== height) return { error: `the PNG is ${width}x${height}; an icon is square.` }
  if (width >= MIN_PNG_SIZE) return { fileName: 'icon.png' as const }
  return { error: `the PNG is ${width}px; an icon needs at least ${MIN_PNG_SIZE}px, or draw it as an SVG.` }
}

/** The picture's own width and height don't matter: with a view box, it scales to any square. */
function checkSvg(tag: string) {
  const [, , box = ''] = /\sviewBox\s*=\s*(["'])(.*?)\1/is.exec(tag) ?? []
  const [, width, height] = /^\s*[^\s,]+[\s,]+[^\s,]+[\s,]+([\d.]+)[\s,]+([\d.]+)\s*$/.exec(box) ?? []
  if (width === undefined || height === undefined) return { error: 'the SVG has no viewBox, so it cannot scale.' }
  if (Number(width) === Number(height)) return { fileName: 'icon.svg' as const }
  return { error: `the SVG's viewBox is ${width}x${height}; an icon is square.` }
}
