import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { officeRoot } from './release.ts'

// Which files the office command made, so that it replaces only those. Each is recorded as a hash of its place and its content: once
// somebody has changed it, it is theirs.

export type MadeFile = { hostPath: string; content: Uint8Array }

/** If an older one is forgotten, the agent only has to name another folder. */
const MOST_KEPT = 5000
const recordFile = () => path.join(officeRoot(), 'made-files')

export const isMadeHere = (file: MadeFile): boolean => readMarks().includes(markOf(file))

export function noteMade(files: readonly MadeFile[]): void {
  mkdirSync(officeRoot(), { recursive: true })
  const marks = new Set([...readMarks(), ...files.map(markOf)])
  writeWholeFile(recordFile(), Array.from(marks).slice(-MOST_KEPT).join('\n'))
}

const markOf = ({ content, hostPath }: MadeFile) => createHash('sha256').update(hostPath).update('\0').update(content).digest('hex')

function readMarks(): string[] {
  try {
    return readFileSync(recordFile(), 'utf8').split('\n')
  } catch {
    // Nothing was made yet.
    return []
  }
}
