import type { OperatingSystem } from '../../../shared/os-conventions.ts'
import type { KeyFolderName } from '../../../shared/tesselwick-folders.ts'

// The shapes of the folder glyphs, in a box of 64 by 50, and of the key marks, in one of 256 by 256. An image only knows whether the
// window's theme is light or dark, so `light-dark` is the only way to adapt its colours.

/** From top to bottom. */
type Shade = readonly [top: string, bottom: string]
type Colors = readonly [back: Shade, front: Shade]

export const BACK =
  'M5.5 0h17c1.5 0 2.9.6 3.9 1.6L30.2 5.5H58.5a5.5 5.5 0 0 1 5.5 5.5v33.5a5.5 5.5 0 0 1-5.5 5.5h-53a5.5 5.5 0 0 1-5.5-5.5v-39a5.5 5.5 0 0 1 5.5-5.5Z'

export const SHAPES: Readonly<Record<OperatingSystem, string>> = {
  mac: 'M5.5 10.5h53a5.5 5.5 0 0 1 5.5 5.5v28.5a5.5 5.5 0 0 1-5.5 5.5h-53a5.5 5.5 0 0 1-5.5-5.5v-28.5a5.5 5.5 0 0 1 5.5-5.5Z',
  windows:
    'M5.5 17h19.3c1.4 0 2.7-.5 3.7-1.5l3.4-3.3a5.5 5.5 0 0 1 3.8-1.7h22.8a5.5 5.5 0 0 1 5.5 5.5v28.5a5.5 5.5 0 0 1-5.5 5.5h-53a5.5 5.5 0 0 1-5.5-5.5v-22a5.5 5.5 0 0 1 5.5-5.5Z',
  linux: 'M2.5 13h59a2.5 2.5 0 0 1 2.5 2.5v29a5.5 5.5 0 0 1-5.5 5.5h-53a5.5 5.5 0 0 1-5.5-5.5v-29a2.5 2.5 0 0 1 2.5-2.5Z',
}

export const COLORS: Readonly<Record<OperatingSystem, Colors>> = {
  mac: [
    ['#4d9fce', '#3f8fc0'],
    ['#86c8ea', '#64b2dd'],
  ],
  windows: [
    ['#dca035', '#cf8f22'],
    ['#fbd978', '#f1c04d'],
  ],
  linux: [
    ['light-dark(#4b97a5, #4a8b97)', 'light-dark(#3f8997, #3f7d89)'],
    ['light-dark(#b3d5da, #7db1ba)', 'light-dark(#98c4cb, #679da7)'],
  ],
}
export const OUTPUT_COLORS: Colors = [
  ['#2a6f80', '#205f6f'],
  ['#4b97a8', '#37808f'],
]

export const gradient = (id: string, [top, bottom]: Shade): string =>
  `<linearGradient id="${id}" x1="0" y1="0" x2="0" y2="1"><stop stop-color="${top}"/><stop offset="1" stop-color="${bottom}"/></linearGradient>`

export const KEY_MARK_TONE = '#123f4b'
export const KEY_ROW_TONE = '#3f93a4'
export const KEY_MARKS: Readonly<Record<KeyFolderName, string>> = {
  // A bookmark, sheets in a stack, a spark.
  Memory: 'M72 20h112a20 20 0 0 1 20 20v190a8 8 0 0 1-12.8 6.4L128 190l-63.2 46.4A8 8 0 0 1 52 230V40a20 20 0 0 1 20-20Z',
  Projects:
    'M121 19.5a16 16 0 0 1 14 0l96 46a8 8 0 0 1 0 14.4l-96 46a16 16 0 0 1-14 0l-96-46a8 8 0 0 1 0-14.4ZM25 122l22-10.5 67 32.2a32 32 0 0 0 28 0l67-32.2 22 10.5a8 8 0 0 1 0 14.4l-96 46a16 16 0 0 1-14 0l-96-46a8 8 0 0 1 0-14.4ZM25 178l22-10.5 67 32.2a32 32 0 0 0 28 0l67-32.2 22 10.5a8 8 0 0 1 0 14.4l-96 46a16 16 0 0 1-14 0l-96-46a8 8 0 0 1 0-14.4Z',
  Skills:
    'M120.5 22a8 8 0 0 1 15 0l22 59a30 30 0 0 0 17.5 17.5l59 22a8 8 0 0 1 0 15l-59 22a30 30 0 0 0-17.5 17.5l-22 59a8 8 0 0 1-15 0l-22-59a30 30 0 0 0-17.5-17.5l-59-22a8 8 0 0 1 0-15l59-22a30 30 0 0 0 17.5-17.5Z',
}

/** The app's logo. */
export const OUTPUT_MARK =
  '<path id="mark" d="M20 6h32a14 14 0 0 1 14 14v32a14 14 0 0 1-14 14h-32a14 14 0 0 1-14-14v-32a14 14 0 0 1 14-14ZM55 17h-19a19 19 0 0 0-19 19v19h19a19 19 0 0 0 19-19Z"/>'
export const OUTPUT_MARK_USES = '<use href="#mark" transform="translate(21 20) scale(0.305)" fill="#ffffff" opacity="0.92"/>'
