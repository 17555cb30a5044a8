/*
 * Gives each built-in place except `output` the name and icon it is shown with, and some a line of
 * explanation. The `Record` type demands an entry for each remaining `PlaceId`, so a new place
 * fails the type check until it has words here. Icons are stored as components rather than
 * elements, which leaves size and colour to the code that draws them.
 */
import type { PlaceId } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { AppWindow, Cloud, Download, FileText, HardDrive, Image, KeyRound, Monitor, Music, type LucideIcon } from 'lucide-react'

type PlaceWords = { name: string; icon: LucideIcon; /** Explains a place that no single path describes. */ line?: string }

/** The names of the built-in places that have an access level. */
export const PLACE_WORDS: Record<Exclude<PlaceId, 'output'>, PlaceWords> = {
  desktop: { name: 'Desktop', icon: Monitor },
  documents: { name: 'Documents', icon: FileText },
  downloads: { name: 'Downloads', icon: Download },
  passwords: { name: 'Passwords and keys', icon: KeyRound, line: 'What browsers and other programs sign you in with' },
  icloud: { name: 'iCloud Drive', icon: Cloud },
  drives: { name: 'Other drives', icon: HardDrive, line: 'Disks, USB sticks and network drives' },
  appFiles: { name: 'Files of other apps', icon: AppWindow, line: 'Their settings, and other hidden files in your home folder' },
  photos: { name: 'Photos library', icon: Image },
  mediaLibraries: { name: 'Music and film libraries', icon: Music, line: 'What the Music and TV apps keep' },
}
