/*
 * Sorts sample file names under the icons they resolve to, and shortens a file name to the
 * extension shown beside its icon. The samples are built once from two lists; each call of the
 * grouping starts a new map, so labels don't pile up between calls.
 */
import { resolveFileTypeIcon, SPRITE_ICONS, type FileIcon } from '../../../../common/file-visuals/file-type-icons.ts'
import { glyphLabel } from '../../../../common/file-visuals/sprite-sheet.tsx'

type Sample = { fileName: string; label: string }
type GlyphGroup = { icon: FileIcon; labels: readonly string[] }

const EXTENSIONS =
  'aac flac mp3 ogg wav sh fish ps1 css go js rs ts tsx yml db sqlite doc docx epub odt pages otf ttf woff2 htm html avif gif heic jpg png psd webp ipynb json jsonl md mdx pdf py key pptx ai svg csv tsv xlsx numbers parquet log txt vtt avi mkv mov mp4 webm 7z dmg gz iso tar zip bin'
const NAMES = ['Dockerfile', 'LICENSE', 'Makefile', 'README']

const SAMPLES: readonly Sample[] = [
  ...EXTENSIONS.split(' ').map((extension) => ({ fileName: `Sample.${extension}`, label: `.${extension}` })),
  ...NAMES.map((name) => ({ fileName: name, label: name })),
]

/** Every icon, with the sample files that use it. */
export function groupSamples(samples = SAMPLES, resolve: (fileName: string) => FileIcon = resolveFileTypeIcon): readonly GlyphGroup[] {
  // Starting from the sprite's icons keeps those that no sample uses, with empty labels.
  const groups = new Map(SPRITE_ICONS.map((icon) => [icon.name, { icon, labels: [] as string[] }]))
  for (const { fileName, label } of samples) {
    const icon = resolve(fileName)
    // An icon from outside the sprite has no group yet and gets one here. Groups are matched by
    // the icon's name, and a group keeps the icon object it began with.
    const group = groups.get(icon.name) ?? { icon, labels: [] }
    group.labels.push(label)
    // Needed for a group that was just made; for one already in the map it changes nothing.
    groups.set(icon.name, group)
  }
  // Cards are ordered by the label they show, not by the icon's name.
  return Array.from(groups.values(), ({ icon, labels }) => ({ icon, labels: labels.toSorted() })).toSorted((one, other) =>
    glyphLabel(one.icon).localeCompare(glyphLabel(other.icon)),
  )
}

/** The extension with its dot. If there is none, or if the name begins with the dot, the whole name. */
export function shownExtension(fileName: string): string {
  // The last dot counts: "a.tar.gz" gives ".gz". A dot at 0 (".gitignore") or none at all (-1,
  // "Dockerfile") leaves the name whole.
  const dot = fileName.lastIndexOf('.')
  return dot > 0 ? fileName.slice(dot) : fileName
}
