/**
 * Picks the colour of a file's icon from its extension, and tells pictures from other files by the
 * same table.
 */
const TINTS: readonly (readonly [tint: string, extensions: string])[] = [
  ['red', 'pdf'],
  ['blue', 'doc docx odt rtf pages md txt'],
  ['green', 'xls xlsx ods csv tsv numbers'],
  ['orange', 'ppt pptx odp key'],
  ['purple', 'png jpg jpeg gif webp avif heic svg tif tiff bmp'],
  ['pink', 'mp3 wav flac m4a ogg mp4 mov mkv webm avi'],
  ['yellow', 'zip gz tar 7z rar'],
  ['teal', 'html css js mjs ts tsx jsx json yaml yml py rb rs go java c h cpp sh sql'],
]
const BY_EXTENSION = new Map(TINTS.flatMap(([tint, extensions]) => extensions.split(' ').map((extension) => [extension, tint] as const)))

/**
 * `Plan.PDF` is looked up as `pdf` and gives red. Without a dot, `lastIndexOf` is -1 and the whole
 * name is looked up.
 */
const tintOf = (fileName: string) => BY_EXTENSION.get(fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase())

/** The colour of a file's icon, by the kind that its name tells. */
export const fileTint = (fileName: string): string => `var(--fs-file-icon-${tintOf(fileName) ?? 'default'})`
/**
 * Purple must stay with pictures alone: another kind given it would count as one here.
 */
export const isPictureName = (fileName: string): boolean => tintOf(fileName) === 'purple'
