import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { lookWithin } from '../../runtimes/skills/discovery/patient-look.ts'
import { programSearchPath } from '../../shell/launch/command-context.ts'

/**
 * Programs that only some computers have and that are useful to agents. Programs that work with the person's accounts are left out, because
 * an agent's programs can't reach those accounts.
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
/** A folder that takes longer to answer is probably on a disconnected disk. */
const FOLDER_LOOK_MS = 1500

let found: Promise<string> | undefined

/** The programs of this computer that sessions are told of by name. Looked up once, for the first session. */
export const furtherPrograms = (): Promise<string> => (found ??= furtherProgramsOn(programSearchPath({})))

export async function furtherProgramsOn(searchPath: string): Promise<string> {
  const folders = searchPath.split(path.delimiter).filter((folder) => path.isAbsolute(folder))
  const looks = await Promise.all(folders.map((folder) => lookWithin(`programs ${folder}`, FOLDER_LOOK_MS, () => readdir(folder))))
  const there = new Set(looks.flatMap((look) => (look.kind === 'found' ? look.found.map(commandOf) : [])))
  return WORTH_TELLING.flatMap((name) => (there.has(commandOf(name)) ? `\`${name}\`` : [])).join(', ')
}

/** Windows runs "Pandoc.EXE" as pandoc. */
const commandOf = (file: string) => file.toLowerCase().replace(/\.(?:bat|cmd|exe)$/, '')
