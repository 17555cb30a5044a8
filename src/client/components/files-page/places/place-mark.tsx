import { Clock, Cloud, Download, FileText, Film, HardDrive, House, Image, Laptop, Monitor, Music, type LucideIcon } from 'lucide-react'
import { nameOf } from '../../../../shared/host-path.ts'
import { FileSystemFolderGlyph } from '../../file-visuals/folder-glyph.tsx'
import { outputFolderGlyphUrl } from '../../icons/folder-glyph.tsx'

/** What stands at the side: a place of the computer, the files opened last, or the computer itself. */
export type PlaceKind = 'cloud' | 'computer' | 'drive' | 'folder' | 'home' | 'output' | 'recents'

const MARKS: Partial<Record<PlaceKind, LucideIcon>> = { cloud: Cloud, computer: Laptop, drive: HardDrive, home: House, recents: Clock }
/** The folders that every system makes, by the names that it gives them. */
const KNOWN: Readonly<Partial<Record<string, LucideIcon>>> = {
  Desktop: Monitor,
  Documents: FileText,
  Downloads: Download,
  Movies: Film,
  Music,
  Pictures: Image,
  Videos: Film,
}

export function PlaceMark({ kind, path }: { kind: PlaceKind; path: string }) {
  const name = nameOf(path)
  const Icon = MARKS[kind] ?? (kind === 'folder' && Object.hasOwn(KNOWN, name) ? KNOWN[name] : undefined)
  if (Icon) return <Icon absoluteStrokeWidth className="shrink-0 text-muted-foreground" size={16} strokeWidth={1.5} />
  return <FileSystemFolderGlyph className="size-4" {...(kind === 'output' && { src: outputFolderGlyphUrl() })} />
}
