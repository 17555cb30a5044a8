/*
 * Builds the setup artwork as SVG data URLs and starts decoding all of it on import, before a
 * picture needs it. An SVG in an `img` is its own document, so the page's CSS variables don't
 * reach it and the colours are written into each drawing.
 */
import { decodeImage } from '../../kit/tools/decoded-images.ts'
import { APP_ICON } from '../../kit/ui/brand-mark.tsx'

/**
 * The encoding is needed because a bare `#`, as in a colour or `url(#front)`, would end the data
 * and start a URL fragment. The view box equals the size, so path coordinates are pixels.
 * `color-scheme` lets `light-dark()` choose either of its colours.
 */
const picture = (width: number, height: number, content: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" style="color-scheme:light dark">${content}</svg>`)}`

/** The folder with the person's work. Its front is 196 by 118. */
export const FOLDER_BACK = picture(
  196,
  64,
  '<path fill="light-dark(oklch(0.38 0.06 212), oklch(0.47 0.07 211))" d="M0 11A11 11 0 0 1 11 0h34c4 0 7 1.4 9.6 4.200L63 13h122a11 11 0 0 1 11 11v40H0z"/>',
)
/**
 * The sides slope inwards by 5 px each towards the bottom.
 */
export const FOLDER_FRONT = picture(
  196,
  80,
  `<defs><linearGradient id="front" x1="0" y1="0" x2="0" y2="1"><stop stop-color="light-dark(oklch(0.54 0.066 212), oklch(0.55 0.073 210))"/><stop offset="1" stop-color="light-dark(oklch(0.45 0.077 212), oklch(0.6 0.085 210))"/></linearGradient></defs><path fill="url(#front)" d="M0 11A11 11 0 0 1 11 0h174a11 11 0 0 1 11 11l-5 58a12 12 0 0 1-12 11H17A12 12 0 0 1 5 69z"/>`,
)
/**
 * The ellipse leaves 8 px free on every side, twice the blur's deviation. Its filter region is
 * enlarged because the default adds only 10% of the shape's height, about 2 px, and would cut the
 * blur off.
 */
export const FOLDER_SHADOW = picture(
  160.4,
  38,
  '<defs><filter id="soft" x="-20%" y="-100%" width="140%" height="300%"><feGaussianBlur stdDeviation="4"/></filter></defs><ellipse cx="80.2" cy="19" rx="72.2" ry="11" fill="#0B4A43" fill-opacity="0.22" filter="url(#soft)"/>',
)
/** A lake with hills behind it, in the evening. */
export const PHOTO = picture(
  96,
  76,
  '<defs><linearGradient id="sky" x1="0" y1="0" x2="0" y2="1"><stop stop-color="#8fc3cf"/><stop offset="1" stop-color="#f2dcae"/></linearGradient><linearGradient id="lake" x1="0" y1="0" x2="0" y2="1"><stop stop-color="#7fb0b8"/><stop offset="1" stop-color="#3d7b87"/></linearGradient></defs><path fill="url(#sky)" d="M0 0h96v50H0z"/><circle cx="68" cy="30" r="8" fill="#fff3d2"/><path fill="#6d9ba3" d="M0 42l20-17 14 11 12-8 24 20H0z"/><path fill="#47757f" d="M34 50l26-14 14 7 10-5 12 8v6H30z"/><path fill="url(#lake)" d="M0 50h96v26H0z"/><path fill="#fff3d2" fill-opacity="0.5" d="M60 55h17v1.5H60zM63 60h12v1.5H63zM66 65h7v1.5h-7z"/>',
)

/** All images that Welcome and the packed folder show. Both wait for the complete set, because pieces fly from one to the other. */
export const SETUP_PICTURES: readonly string[] = [APP_ICON, FOLDER_BACK, FOLDER_FRONT, FOLDER_SHADOW, PHOTO]
for (const source of SETUP_PICTURES) void decodeImage(source)
