import { readlink } from 'node:fs/promises'
import path from 'node:path'
import { MAX_LINKS } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { watchingProgramsOf } from '../../../shell/commands/git/made-repositories.ts'
import { chatNativeReach } from '../../../shell/paths/session-layout.ts'
import type { FailureRecord } from '../../build-once.ts'
import { failureOf, runToEnd } from '../../python/run-uv.ts'
import { readPackageEntries } from '../package/package-fingerprint.ts'

type Entry = { kind: 'directory' | 'file' | 'symlink'; relativePath: string; link?: string }
type CopyPlan = { folders: string[]; files: string[]; links: [at: string, to: string][] }

/**
 * Copies a skill's files into an empty folder with the chat's read access. The chat could replace a file with a link during the copy, and
 * every chat can read the result.
 */
export async function copySkillFiles(chatId: ChatId, from: string, to: string): Promise<FailureRecord | undefined> {
  const entries = await readPackageEntries(from)
  const plan = planCopy(
    await Promise.all(
      entries.map(async (entry) => (entry.kind === 'symlink' ? { ...entry, link: await readlink(entry.absolutePath) } : entry)),
    ),
  )
  const reach = await chatNativeReach({ chatId })
  const copied = await watchingProgramsOf(chatId, () =>
    runToEnd(process.execPath, {
      args: ['-e', COPY, from, to],
      cwd: to,
      env: getWorkspaceConfig().nodeExecEnv ?? {},
      input: JSON.stringify(plan),
      reach: reach && { ...reach, readWrite: [...reach.readWrite, to] },
    }),
  )
  return copied.exitCode === 0 ? undefined : failureOf(copied)
}

const COPY = `
const { copyFileSync, cpSync, mkdirSync, readFileSync, symlinkSync } = require('node:fs')
const { dirname, join } = require('node:path')
const [from, to] = process.argv.slice(1)
const { files, folders, links } = JSON.parse(readFileSync(0, 'utf8'))
for (const folder of folders) mkdirSync(join(to, folder))
for (const file of files) copyFileSync(join(from, file), join(to, file))
for (const [at, target] of links) {
  try {
    symlinkSync(target, join(to, at))
  } catch {
    // On Windows, few accounts can create links.
    cpSync(join(to, dirname(at), target), join(to, at), { recursive: true })
  }
}
`

/**
 * Decides what to copy. A link is kept only if it leads to a part of the skill without leaving it. This way two skills with the same files
 * and links have the same copy, wherever they lie.
 */
export function planCopy(entries: readonly Entry[]): CopyPlan {
  const known = new Map(entries.map((entry) => [entry.relativePath, entry]))
  const namesOf = (kind: Entry['kind']) => entries.flatMap((entry) => (entry.kind === kind ? [entry.relativePath] : []))

  function follow(place: string, left = MAX_LINKS): string | undefined {
    const names = place.split('/')
    for (let count = 1; count <= names.length; count++) {
      const at = names.slice(0, count).join('/')
      const { kind, link = '' } = known.get(at) ?? {}
      if (!kind || left === 0 || path.isAbsolute(link)) return undefined
      if (kind !== 'symlink') continue
      const target = path.posix.join(path.posix.dirname(at), link.replaceAll(path.sep, '/'), ...names.slice(count))
      return follow(target.replace(/\/$/, ''), left - 1)
    }
    return place
  }

  const links = namesOf('symlink').flatMap((at): CopyPlan['links'] => {
    const target = follow(at)
    return target === undefined ? [] : [[at, path.posix.relative(path.posix.dirname(at), target)]]
  })
  return { folders: namesOf('directory'), files: namesOf('file'), links }
}
