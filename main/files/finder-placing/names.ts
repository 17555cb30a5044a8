import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { osOf } from '../../../src/shared/os-conventions.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from '../../base/files/identity.ts'

/** How a disk compares names. */
export type NameRules = { caseSensitive: boolean; unicodeSensitive: boolean }

/** Two names with the same key are the same name on that disk. */
export function nameKey(name: string, { caseSensitive, unicodeSensitive }: NameRules): string {
  const composed = unicodeSensitive ? name : name.normalize('NFC')
  return caseSensitive ? composed : composed.toLowerCase()
}

type NameProbes = {
  /** The system's own answer about a disk, where it has one. */
  caseSensitivity?: (folder: string) => Promise<boolean | undefined>
  identity?: (at: string) => Promise<FileIdentity | null>
  list?: (folder: string) => Promise<string[]>
  platform?: NodeJS.Platform
}

/** Finds out how the disk of a folder compares names, without writing to it. */
export async function probeNames(folder: string, probes: NameProbes = {}): Promise<NameRules> {
  const { platform = process.platform, identity = identityOf, list = readdir } = probes
  const look = (at: string) => identity(at).catch(() => null)
  const told = await probes.caseSensitivity?.(folder).catch(() => undefined)
  const isSensitive = async () => {
    for (let at = folder; path.dirname(at) !== at; at = path.dirname(at)) {
      const [here, above] = [await look(at), await look(path.dirname(at))]
      // The name of a disk's top folder is kept on the disk above.
      if (!here || !above || here.dev !== above.dev) break
      if (hasLetters(path.basename(at))) return !isSameFileIdentity(here, await look(otherCase(at)))
    }
    const name = (await list(folder).catch((): string[] => [])).find(hasLetters)
    if (name === undefined) return osOf(platform) === 'linux'
    const at = path.join(folder, name)
    const here = await look(at)
    return !isSameFileIdentity(here, await look(otherCase(at)))
  }
  return { caseSensitive: told ?? (await isSensitive()), unicodeSensitive: platform !== 'darwin' }
}

const otherCaseOf = (letter: string) => (letter === letter.toLowerCase() ? letter.toUpperCase() : letter.toLowerCase())
/** Changes only letters that survive the way back. "ß" would become "SS", and Georgian capitals are too new for some disks. */
const flipped = (name: string) =>
  name.replace(/[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}]/gu, (letter) => {
    const other = otherCaseOf(letter)
    return otherCaseOf(other) === letter ? other : letter
  })
const hasLetters = (name: string) => flipped(name) !== name
const otherCase = (at: string) => path.join(path.dirname(at), flipped(path.basename(at)))

/** The system's name for the n-th copy beside a thing. A copy of a copy continues the numbers. */
export function copyName(stem: string, number: number, platform: NodeJS.Platform = process.platform): string {
  const many = number > 1
  switch (osOf(platform)) {
    case 'mac':
      return `${stem.replace(/ copy(?: \d+)?$/, '')} copy${many ? ` ${number}` : ''}`
    case 'windows':
      return `${stem.replace(/ - Copy(?: \(\d+\))?$/, '')} - Copy${many ? ` (${number})` : ''}`
    case 'linux':
      return `${stem.replace(/ \(copy(?: \d+)?\)$/, '')} (copy${many ? ` ${number}` : ''})`
  }
}

/** The name of a thing that is kept beside another one with its name. */
export const numberedName = (stem: string, number: number, platform: NodeJS.Platform = process.platform): string =>
  osOf(platform) === 'mac' ? `${stem} ${number}` : `${stem} (${number})`

/** Splits a name from its extension. "a.tar.gz" has a double one, and folders have none. */
export function splitName(name: string, isFolder: boolean): { stem: string; extension: string } {
  const extension = isFolder ? '' : (/(?<=[^.])(?:\.tar)?\.[^.\s]{1,16}$/.exec(name)?.[0] ?? '')
  return { stem: name.slice(0, name.length - extension.length), extension }
}
