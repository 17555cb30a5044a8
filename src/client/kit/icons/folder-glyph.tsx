import { currentOs, type OperatingSystem } from '../../../shared/os-conventions.ts'
import { tesselwickFolderOf, type KeyFolderName } from '../../../shared/tesselwick-folders.ts'
import { cn } from '../tools/cn.ts'
import {
  BACK,
  COLORS,
  gradient,
  KEY_MARKS,
  KEY_MARK_TONE,
  KEY_ROW_TONE,
  OUTPUT_COLORS,
  OUTPUT_MARK,
  OUTPUT_MARK_USES,
  SHAPES,
} from './folder-art.ts'

// Folder icons in the style of the operating system, and the app's own folders in the same shape. Each is an image that is created once.

type Look = 'folder' | 'output' | KeyFolderName

/** Up to this width, in CSS pixels, a key folder is shown as its symbol alone. This applies to rows, not to tiles. */
const ROW_WIDTH = 28

/** Returns the source of an SVG document. */
function folderGlyphSvg(os: OperatingSystem, look: Look): string {
  const [back, front] = look === 'folder' ? COLORS[os] : OUTPUT_COLORS
  const mark = look === 'folder' ? '' : look === 'output' ? OUTPUT_MARK_USES : keyMarkUses(look)
  return (
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 50" width="64" height="50" style="color-scheme:light dark">' +
    `<defs>${gradient('back', back)}${gradient('front', front)}${look === 'output' ? OUTPUT_MARK : ''}</defs>` +
    `<g class="folder"><path d="${BACK}" fill="url(#back)"/><path d="${SHAPES[os]}" fill="url(#front)"/></g>${mark}</svg>`
  )
}

/** The symbol of a key folder, embossed on the folder's front. In rows, where it would be too small to see, it is shown alone. */
function keyMarkUses(name: KeyFolderName): string {
  const mark = KEY_MARKS[name]
  return (
    `<style>.row-mark{display:none}@media (max-width:${ROW_WIDTH}px){.folder,.mark{display:none}.row-mark{display:inline}}</style>` +
    '<g class="mark" transform="translate(22 21.5) scale(0.078)">' +
    `<path d="${mark}" transform="translate(0 7)" fill="#ffffff" opacity="0.4"/><path d="${mark}" fill="${KEY_MARK_TONE}" opacity="0.7"/></g>` +
    `<path class="row-mark" d="${mark}" transform="translate(7 0) scale(0.1953)" fill="${KEY_ROW_TONE}"/>`
  )
}

const addresses = new Map<string, string>()
const keyFolderAddresses = new Set<string>()

function glyphUrl(os: OperatingSystem, look: Look): string {
  const key = `${os}:${look}`
  let address = addresses.get(key)
  if (address === undefined) {
    address = `data:image/svg+xml,${encodeURIComponent(folderGlyphSvg(os, look))}`
    addresses.set(key, address)
    if (look !== 'folder' && look !== 'output') keyFolderAddresses.add(address)
  }
  return address
}

export const folderGlyphUrl = (os = currentOs()): string => glyphUrl(os, 'folder')
export const outputFolderGlyphUrl = (os = currentOs()): string => glyphUrl(os, 'output')
export const keyFolderGlyphUrl = (name: KeyFolderName, os = currentOs()): string => glyphUrl(os, name)

/** Whether an image is the glyph of a key folder, which is reduced to its symbol in rows. */
export const isKeyFolderGlyphUrl = (address: string | undefined): boolean => address !== undefined && keyFolderAddresses.has(address)

/** The glyph of one of the app's own folders, which replaces the system's. */
export function tesselwickFolderGlyphUrl(
  hostPath: string,
  { outputFolder, workspace }: { outputFolder?: string; workspace?: string },
  os = currentOs(),
): string | undefined {
  if (hostPath === outputFolder) return outputFolderGlyphUrl(os)
  const folder = workspace === undefined ? undefined : tesselwickFolderOf(hostPath, { os, workspace })
  return folder?.kind === 'key' ? keyFolderGlyphUrl(folder.name, os) : undefined
}

/** The folder icon for places outside of the listing. */
export const SystemFolderIcon = ({ className }: { className?: string }) => (
  <img alt="" aria-hidden className={cn('object-contain', className)} draggable={false} src={folderGlyphUrl()} />
)
