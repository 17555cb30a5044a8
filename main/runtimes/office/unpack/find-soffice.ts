import { readdir } from 'node:fs/promises'
import path from 'node:path'

const PROGRAM: Partial<Record<NodeJS.Platform, RegExp>> = {
  darwin: /(?:^|\/)[^/]+\/Contents\/MacOS\/soffice$/,
  win32: /(?:^|\/)program\/soffice\.exe$/i,
}
const PROGRAM_ELSEWHERE = /(?:^|\/)program\/soffice$/

/** Where the program lies in an unpacked build, as a path with `/` from its folder: the least deep of those that fit. */
export async function findSoffice(folder: string, platform: NodeJS.Platform = process.platform): Promise<string | undefined> {
  const entries = await readdir(folder, { recursive: true }).catch(() => [])
  const depthOf = (place: string) => place.split('/').length
  return entries
    .map((entry) => entry.split(path.sep).join('/'))
    .filter((entry) => (PROGRAM[platform] ?? PROGRAM_ELSEWHERE).test(entry))
    .toSorted((one, other) => depthOf(one) - depthOf(other))[0]
}
