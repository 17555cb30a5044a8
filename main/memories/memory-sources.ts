import { access } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { entriesAt } from '../permissions/places/host-paths.ts'

/** Another program on this computer that has memories about the person. */
type MemorySource = { name: string; site: string; path: string; home: string }

type Tool = {
  name: string
  site: string
  /** The path below the home folder. */
  folder: readonly string[]
  /** Paths below the folder that exist if there are memories. `*` stands for any one name. */
  markers: readonly (readonly string[])[]
}

const TOOLS: readonly Tool[] = [
  { name: 'Claude Code', site: 'https://claude.com', folder: ['.claude'], markers: [['CLAUDE.md'], ['projects', '*', 'memory', '*']] },
  { name: 'Codex', site: 'https://openai.com', folder: ['.codex'], markers: [['AGENTS.md'], ['memories', '*']] },
  { name: 'Gemini CLI', site: 'https://geminicli.com', folder: ['.gemini'], markers: [['GEMINI.md']] },
]

/** Returns the programs from which the person could import memories. */
export async function listMemorySources(home: string = os.homedir()): Promise<MemorySource[]> {
  const found = await Promise.all(
    TOOLS.map(async ({ folder, markers, name, site }) => {
      const at = path.join(home, ...folder)
      const present = await Promise.all(markers.map((marker) => isThere(at, marker)))
      return present.includes(true) ? [{ name, site, path: at, home: ['~', ...folder].join('/') }] : []
    }),
  )
  return found.flat()
}

async function isThere(folder: string, [step, ...rest]: readonly string[]): Promise<boolean> {
  if (step === undefined) return true
  if (step !== '*') {
    const at = path.join(folder, step)
    return (
      (await access(at).then(
        () => true,
        () => false,
      )) && isThere(at, rest)
    )
  }
  const entries = await entriesAt(folder)
  const below = await Promise.all(entries.map(({ name }) => isThere(path.join(folder, name), rest)))
  return below.includes(true)
}
