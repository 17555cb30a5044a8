import { constants } from 'node:fs'
import { access, appendFile, open, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { makeFolderInData } from '../../files/data-folder.ts'
import { codeOf } from '../../files/own-file.ts'
import { replaceOwnFile } from '../../files/replace-file.ts'
import { inTurn } from '../../files/turns.ts'
import { workspaceLayout } from '../../files/workspace-layout.ts'
import { DeviceIdSchema } from '../../ids/device-id.ts'

/** The file with one computer's requests of one month. Months are in UTC, so the file is the same wherever it is read. */
export type MonthFile = { file: string; device: string; start: number; end: number }

const MONTH_FILE = /^(\d{4})-(\d\d)\.jsonl$/

export const activityDirOf = (rootDir: string, device: string): string => path.join(workspaceLayout(rootDir).devicesDir, device, 'activity')

export const activityFileOf = (rootDir: string, { device, startedAt }: { device: string; startedAt: number }): string =>
  path.join(activityDirOf(rootDir, device), `${new Date(startedAt).toISOString().slice(0, 'yyyy-mm'.length)}.jsonl`)

/** The months of all computers, sorted by name. */
export async function activityFiles(rootDir: string): Promise<MonthFile[]> {
  const devices = (await namesIn(workspaceLayout(rootDir).devicesDir)).filter((name) => DeviceIdSchema.safeParse(name).success)
  const files = await Promise.all(devices.map((device) => activityFilesOf(rootDir, device)))
  return files.flat()
}

export async function activityFilesOf(rootDir: string, device: string): Promise<MonthFile[]> {
  const dir = activityDirOf(rootDir, device)
  return (await namesIn(dir)).flatMap((name) => {
    const [, year, month] = MONTH_FILE.exec(name)?.map(Number) ?? []
    // `Date.UTC` counts months from 0, so the month in the name is already the next one.
    return month === undefined ? [] : [{ file: path.join(dir, name), device, start: Date.UTC(year, month - 1), end: Date.UTC(year, month) }]
  })
}

export const REWRITING = '.clearing'

/** Temporary files of rewrites that a crash interrupted. */
export async function unfinishedFilesOf(rootDir: string, device: string): Promise<string[]> {
  const dir = activityDirOf(rootDir, device)
  return (await namesIn(dir)).filter((name) => name.endsWith(REWRITING)).map((name) => path.join(dir, name))
}

/** Runs one change to this computer's files after the other. Nothing waits for a disk that gives no answer but the next change. */
export const changingFiles = <Answer>(change: () => Promise<Answer>): Promise<Answer> => inTurn('activity', change)

/** Appends a line to a file that may end in half a line, after a crash or on a full disk. */
export async function appendLine(file: string, line: string): Promise<void> {
  await makeFolderInData(path.dirname(file))
  const begin = (await endsInHalfLine(file)) ? '\n' : ''
  // A file may have become read-only, for example because it comes from a backup.
  const isReadOnly = await access(file, constants.W_OK).then(
    () => false,
    (error: unknown) => codeOf(error) !== 'ENOENT',
  )
  if (isReadOnly) await replaceOwnFile(file, await readFile(file))
  await appendFile(file, `${begin}${line}\n`)
}

async function endsInHalfLine(file: string): Promise<boolean> {
  try {
    await using handle = await open(file, 'r')
    const { size } = await handle.stat()
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1))
    return bytesRead === 1 && buffer.toString() !== '\n'
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw error
  }
}

async function namesIn(dir: string): Promise<string[]> {
  try {
    return (await readdir(dir)).toSorted()
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  }
}
