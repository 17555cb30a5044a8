import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { lookWithin } from '../../runtimes/skills/discovery/patient-look.ts'
import { programSearchPath } from '../../shell/launch/command-context.ts'

/**
 * What only some computers have, and agents have good use for. Those that work with the person's accounts are no part of it: programs of
 * agents don't reach these.
 */
const WORTH_TELLING = [
  'cargo',
  'cmake',
  'dot',
  'exiftool',
  'go',
  'gs',
  'magick',
  'pandoc',
  'pdftotext',
  'php',
  'qpdf',
  'Rscript',
  'ruby',
  'sox',
  'tesseract',
  'typst',
  'xelatex',
  'yt-dlp',
]
/** A folder that answers no sooner lies on a disk that is gone. */
const FOLDER_LOOK_MS = 1500

let found: Promise<string> | undefined

/** The programs of this computer that sessions are told of by name, as they were when the first one began. */
export const furtherPrograms = (): Promise<string> => (found ??= furtherProgramsOn(programSearchPath({})))

export async function furtherProgramsOn(searchPath: string): Promise<string> {
  const folders = searchPath.split(path.delimiter).filter((folder) => path.isAbsolute(folder))
  const looks = await Promise.all(folders.map((folder) => lookWithin(`programs ${folder}`, FOLDER_LOOK_MS, () => readdir(folder))))
  const there = new Set(looks.flatMap((look) => (look.kind === 'found' ? look.found.map(commandOf) : [])))
  return WORTH_TELLING.flatMap((name) => (there.has(commandOf(name)) ? `\`${name}\`` : [])).join(', ')
}

/** Windows runs "Pandoc.EXE" as pandoc. */
const commandOf = (file: string) => file.toLowerCase().replace(/\.(?:bat|cmd|exe)$/, '')
