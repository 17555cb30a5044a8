import { writeFile } from 'node:fs/promises'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'

/** Compares a file's bytes to see whether the app made it. */
export async function stateOfFile(at: string, own: Uint8Array): Promise<'absent' | 'own' | 'foreign'> {
  try {
    return (await readWhole(at, own.length)).equals(own) ? 'own' : 'foreign'
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return 'absent'
    if (codeOf(error) === 'EFBIG') return 'foreign'
    throw error
  }
}

/** Writes a file, unless one of that name exists. */
export async function makeFile(at: string, own: Uint8Array): Promise<'made' | 'own' | 'foreign'> {
  try {
    await writeFile(at, own, { flag: 'wx' })
    return 'made'
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error
    return (await stateOfFile(at, own)) === 'own' ? 'own' : 'foreign'
  }
}
