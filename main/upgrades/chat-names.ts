import { lstatSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { open, readFile } from 'node:fs/promises'
import path from 'node:path'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { findSecrets } from '@tesselwick/shared/secrets.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { z } from 'zod'
import { entryExists, readDirs, readFiles } from './entries.ts'
import type { UpgradeFacts } from './facts.ts'
import { DB_FILE_SUFFIXES } from './old-names.ts'
import { pause } from './pause.ts'
import type { UpgradeReport } from './report.ts'

type Renaming = { from: string; to: string }
const MarkSchema = z.object({
  areChatsNamed: z.boolean().catch(false),
  /** The renames that a killed launch had started. */
  renaming: z.array(z.object({ from: z.string(), to: z.string() })).catch([]),
})

type Naming = Pick<UpgradeFacts, 'activityDir' | 'deviceId' | 'machineDir' | 'rootDir' | 'workFoldersDir'>

/**
 * Earlier versions named a chat after its first words, even if these contained a key. Renames such chats once, replacing each letter of the
 * key by an "x", so that files that mention them keep their length. A chat in which another computer has written keeps its name, because
 * that computer knows it by that.
 */
export async function nameChatsWithoutKeys(naming: Naming): Promise<Pick<UpgradeReport, 'done' | 'left'>> {
  const { deviceId, machineDir, rootDir } = naming
  const { chatsDir } = workspaceLayout(rootDir)
  const mark = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.cleanedRecords)
  const read = readJsonRecordSync(mark)
  const { areChatsNamed, renaming } = MarkSchema.parse(read.kind === 'read' ? read.record : {})
  if (areChatsNamed) return { done: [], left: [] }
  const found: Renaming[] = []
  const others: string[] = []
  for (const from of readDirs(chatsDir)) {
    await pause()
    const folder = path.join(chatsDir, from)
    const to = MAY_HOLD_KEY.test(from) ? withoutKey(from, await openingOf(folder)) : from
    if (to === from) continue
    const isShared = readFiles(folder).some((name) => /\.dev_\w+\.jsonl$/.test(name) && !name.endsWith(`.${deviceId}.jsonl`))
    if (isShared) others.push(to)
    else found.push({ from, to })
  }
  const all = [...renaming, ...found]
  if (all.length) {
    updateJsonRecordSync(mark, () => ({ renaming: all }))
    for (const each of all) await rename(naming, each)
    // The database will be rebuilt from the workspace.
    for (const suffix of DB_FILE_SUFFIXES) rmSync(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.database) + suffix, { force: true })
  }
  updateJsonRecordSync(mark, () => ({ areChatsNamed: true, renaming: undefined }))
  return {
    done: [
      ...all.map(({ to }) => `took a key out of the name of ${to}`),
      ...others.map((to) => `left a key in the name of ${to}, in which another computer writes`),
    ],
    left: [],
  }
}

/** Matches names with a word of letters and digits between the date and the random ending. */
const MAY_HOLD_KEY = /^\d{4}-\d\d-\d\d-.*(?:[a-z]\d|\d[a-z]).*-[a-z\d]+$/

/**
 * Returns the name with an "x" for each letter that belongs to a key, according to the current detection of secrets in the first message.
 */
function withoutKey(name: string, opening: string): string {
  const ofKeys = findSecrets(opening).flatMap(
    ({ end, start }) =>
      opening
        .slice(start, end)
        .toLowerCase()
        .match(/[a-z\d]+/g) ?? [],
  )
  const parts = name.split('-')
  // The last word may have been cut off.
  const isOfKey = (part: string) => ofKeys.some((word) => word === part || (part.length >= 8 && word.startsWith(part)))
  return parts.map((part, at) => (at > 2 && at < parts.length - 1 && isOfKey(part) ? 'x'.repeat(part.length) : part)).join('-')
}

const OPENING_BYTES = 256 * 1024

/** Returns what the person wrote first, from the beginning of the chat's own log. */
async function openingOf(folder: string): Promise<string> {
  const log = readFiles(folder).find((name) => /^ses_\w+\.dev_\w+\.jsonl$/.test(name))
  if (log === undefined) return ''
  const file = await open(path.join(folder, log))
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(OPENING_BYTES), 0, OPENING_BYTES, 0)
    const records = buffer.toString('utf8', 0, bytesRead).split('\n').map(jsonOf).filter(isRecord)
    const texts = records.map(({ part, startedAs }) => startedAs ?? (isRecord(part) && part.type === 'text' ? part.text : undefined))
    return texts
      .filter((text) => typeof text === 'string')
      .slice(0, 2)
      .join('\n')
  } finally {
    await file.close()
  }
}

/** Renames one chat. After an interrupted launch, continues where that one stopped. */
async function rename({ activityDir, deviceId, machineDir, rootDir, workFoldersDir }: Naming, { from, to }: Renaming): Promise<void> {
  const { chatsDir, devicesDir, draftsDir } = workspaceLayout(rootDir)
  const inMachine = (entry: keyof typeof WORKSPACE_MACHINE_ENTRIES) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES[entry])
  for (const folder of [chatsDir, workFoldersDir, inMachine('chatTemp'), inMachine('chatTools')]) {
    const [old, now] = [path.join(folder, from), path.join(folder, to)]
    if (entryExists(old) && !entryExists(now)) renameSync(old, now)
  }
  const telling = [
    path.join(chatsDir, to),
    path.join(devicesDir, deviceId),
    draftsDir,
    inMachine('noted'),
    inMachine('window'),
    ...(activityDir === undefined ? [] : [activityDir]),
  ]
  const records = [...readFiles(machineDir).map((name) => path.join(machineDir, name)), ...telling.flatMap(filesBelow)]
  const files = [
    ...records.filter((file) => /\.(?:jsonl?|md)$/.test(file)),
    // Python environments contain their own path.
    ...filesBelow(path.join(workFoldersDir, to)).filter((file) => /[/\\](?:pyvenv\.cfg|(?:bin|Scripts)[/\\][^/\\]+)$/.test(file)),
  ]
  for (const file of files) await nameAnew(file, { from, to })
}

function filesBelow(folder: string): string[] {
  if (!entryExists(folder)) return []
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true })
  return entries.flatMap((entry) => (entry.isFile() ? [path.join(entry.parentPath, entry.name)] : []))
}

async function nameAnew(file: string, { from, to }: Renaming): Promise<void> {
  await pause()
  const bytes = await readFile(file)
  let at = bytes.indexOf(from)
  if (at === -1) return
  for (; at !== -1; at = bytes.indexOf(from, at + from.length)) bytes.write(to, at, 'latin1')
  await replaceOwnFile(file, bytes, { like: lstatSync(file) })
}
