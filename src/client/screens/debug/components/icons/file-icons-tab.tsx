/*
 * Draws the debug page's tab for file and folder icons as three surfaces: the grouped file glyphs,
 * a list of everyday file names, and a row of folders for each system. The first surface starts
 * from groups that are already resolved, while the second resolves its icon from the file name as
 * it renders. Both end in the same pair of tiles, so a glyph can be compared on the page's own
 * ground and on white. Folders take another path: they are image addresses, asked for by system
 * and drawn at fixed heights.
 */
import { OS_CONVENTIONS, type OperatingSystem } from '../../../../../shared/os-conventions.ts'
import { KEY_FOLDER_NAMES } from '../../../../../shared/tesselwick-folders.ts'
import { FileTypeGlyph } from '../../../../common/file-visuals/file-type-icon.tsx'
import { resolveFileTypeIcon, type FileIcon } from '../../../../common/file-visuals/file-type-icons.ts'
import { ON_LIGHT } from '../../../../common/file-visuals/file-visual.tsx'
import { glyphLabel, glyphSource } from '../../../../common/file-visuals/sprite-sheet.tsx'
import { folderGlyphUrl, keyFolderGlyphUrl, outputFolderGlyphUrl } from '../../../../kit/icons/folder-glyph.tsx'
import { cn } from '../../../../kit/tools/cn.ts'
import { groupSamples, shownExtension } from './glyph-groups.ts'
import { Surface } from './surface.tsx'

const SYSTEMS = { mac: 'macOS', windows: 'Windows', linux: 'Linux' } as const satisfies Record<OperatingSystem, string>
/**
 * Names that take different ways through shownExtension: "Travel insurance.tar.gz" is shown as
 * ".gz", while ".gitignore" and "Dockerfile" are shown whole. They are also the React keys, so a
 * name may stand here once.
 */
const EVERYDAY = [
  'Coach offer 35 seats.pdf',
  'Letter to parents.docx',
  'Minutes 12 November.md',
  'Poster draft.jpg',
  'Second alto.mp3',
  'Room list.xlsx',
  'Travel insurance.tar.gz',
  '.gitignore',
  'Dockerfile',
]
/**
 * Grouped once when the module loads, since the samples and the icons don't change between
 * renders.
 */
const groups = groupSamples()

/**
 * Object.keys returns plain strings, so each system is cast back to the type that OS_CONVENTIONS
 * is keyed by.
 */
export const FileIconsTab = () => (
  <>
    <Surface id="file-glyphs">
      {groups.map(({ icon, labels }) => (
        <GlyphCard icon={icon} key={icon.name} labels={labels} />
      ))}
    </Surface>
    <Surface id="everyday-files">
      {EVERYDAY.map((fileName) => (
        <EverydayFile fileName={fileName} key={fileName} />
      ))}
    </Surface>
    <Surface id="folder-glyphs">
      {Object.keys(OS_CONVENTIONS).map((os) => (
        <FolderGlyphs key={os} os={os as OperatingSystem} />
      ))}
    </Surface>
  </>
)

const CARD = 'grid content-start gap-1.5 self-stretch rounded-xl border border-border p-3'

/**
 * The labels are empty for an icon that no sample file resolves to, and the card then says so
 * instead of leaving a gap.
 */
const GlyphCard = ({ icon, labels }: { icon: FileIcon; labels: readonly string[] }) => (
  <div className={cn(CARD, 'w-52')}>
    <GlyphTiles icon={icon} />
    <code className="font-mono text-xs">{glyphLabel(icon)}</code>
    <p className="text-2xs text-muted-foreground">{glyphSource(icon)}</p>
    <p className="text-xs text-muted-foreground">{labels.join(' ') || 'no sample'}</p>
  </div>
)

/**
 * The same tile twice. The second sits on white and carries ON_LIGHT and the data attribute, so
 * that it can be told apart from the one on the page's ground.
 */
const GlyphTiles = ({ icon }: { icon: FileIcon }) => (
  <div className="flex">
    <GlyphTile icon={icon} />
    <span className={cn(ON_LIGHT, 'rounded-md bg-white')} data-file-system-on-light>
      <GlyphTile icon={icon} />
    </span>
  </div>
)
const GlyphTile = ({ icon }: { icon: FileIcon }) => (
  <span className="flex items-end gap-2 p-2">
    <FileTypeGlyph className="size-4" icon={icon} />
    <FileTypeGlyph className="size-8" icon={icon} />
  </span>
)

function EverydayFile({ fileName }: { fileName: string }) {
  const icon = resolveFileTypeIcon(fileName)
  return (
    <div className={cn(CARD, 'w-52')}>
      <GlyphTiles icon={icon} />
      <code className="font-mono text-xs">{shownExtension(fileName)}</code>
      <p className="text-xs text-muted-foreground">
        {fileName} → {glyphLabel(icon)}
      </p>
    </div>
  )
}

function FolderGlyphs({ os }: { os: OperatingSystem }) {
  // One address for each key folder, used again below at two heights.
  const keys = KEY_FOLDER_NAMES.map((name) => keyFolderGlyphUrl(name, os))
  // From left to right: the plain folder at 14, 36 and 52 pixels, the output folder at 52, then
  // the key folders at 36 and once more at 14. An address therefore occurs more than once, which
  // is why the images are keyed by their index; the row's order is fixed for a system.
  const glyphs = [
    ...[14, 36, 52].map((height) => ({ height, url: folderGlyphUrl(os) })),
    { height: 52, url: outputFolderGlyphUrl(os) },
    ...[36, 14].flatMap((height) => keys.map((url) => ({ height, url }))),
  ]
  return (
    <figure className={CARD}>
      <div className="flex items-end gap-3">
        {glyphs.map(({ height, url }, index) => (
          <img alt="" key={index} src={url} style={{ height }} />
        ))}
      </div>
      <figcaption className="text-xs text-muted-foreground">{SYSTEMS[os]} · icons/folder-glyph</figcaption>
    </figure>
  )
}
