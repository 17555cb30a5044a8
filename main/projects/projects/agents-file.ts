import { lstatSync, readlinkSync, statSync } from 'node:fs'
import path from 'node:path'
import { splitFrontMatter } from '@tesselwick/shared/front-matter.ts'
import type { HeldPath, JudgedFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { replaceFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { rmSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { toldTextNow } from '../../shell/file-system/told-text.ts'
import { readStamp } from '../../draft-files/utc-stamp.ts'
import { readKeys, underOthers, type Keys } from '../../../packages/shared/src/other-keys.ts'
import type { Project } from './project.ts'

/** Keys that older builds stored in the file. They are now in the project's record. */
const OWN_KEYS: ReadonlySet<string> = new Set(['id', 'about', 'color', 'emoji', 'icon', 'created', 'retired', 'projectId'])

export type ProjectFile = Omit<Project, 'folders' | 'id' | 'name' | 'unsaved'> & { id?: string }

const toTheSecond = (moment: Date) => new Date(Math.floor(moment.getTime() / 1000) * 1000)

/** Parses a project's instructions file, which was last written `at`. */
export function parseProjectFile(given: string, at: Date): ProjectFile {
  const { keys, body } = partsOf(given)
  const { own, others } = keys
  const texts = { about: own.about, color: own.color, emoji: own.emoji, icon: own.icon, id: own.id, legacyId: own.projectId }
  const instructions = body.trim()
  return {
    ...Object.fromEntries(Object.entries(texts).flatMap(([key, value]) => (textOf(value) ? [[key, textOf(value)]] : []))),
    created: toTheSecond(readStamp(own.created) ?? at),
    ...(own.retired === true && { retired: true as const }),
    ...(others && { others }),
    ...(instructions && { instructions }),
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/**
 * Reads a block's keys. Other programs use names such as `created` and `icon` too, so they are the app's own only in a block with the
 * project's id.
 */
function readOwnKeys(block: string) {
  const keys = readKeys(block, OWN_KEYS)
  return keys && !textOf(keys.own.id) ? readKeys(block, new Set()) : keys
}

/** Separates the front matter from the text. A block that doesn't consist of keys was written by the person, so it stays in the text. */
function partsOf(given: string): { keys: Keys; body: string } {
  const text = given.replaceAll('\r\n', '\n')
  const split = splitFrontMatter(text)
  const keys = split.ok ? readOwnKeys(split.block) : undefined
  return keys?.isMapping ? { keys, body: split.body } : { keys: { own: {} }, body: text }
}

/** Removes keys from a text's front matter, by default those of older builds. Undefined if it contains none of them. */
export function withoutFrontMatterKeys(text: string, keys?: ReadonlySet<string>): string | undefined {
  const split = splitFrontMatter(text.replaceAll('\r\n', '\n'))
  const read = split.ok ? (keys ? readKeys(split.block, keys) : readOwnKeys(split.block)) : undefined
  if (!read?.isMapping || !Object.keys(read.own).length) return undefined
  return underOthers(split.body.trim(), read.others)
}

/** Writes instructions to a project's folder, keeping what other programs have stored in the file. */
export function writeInstructionsSync(folder: JudgedFolder, instructions: string): void {
  const { file, isLinked } = instructionsFileIn(folder)
  const wanted = instructions.trim()
  const held = toldTextNow(path.join(folder.real, PROJECT_FILE_NAME))
  const { instructions: standing = '', others } = held === undefined ? {} : parseProjectFile(held, new Date())
  if (standing === wanted) return
  if (!wanted && !others && !isLinked) rmSync(file, { force: true })
  else replaceFileSync(file, underOthers(wanted, others), { mode: statSync(file, { throwIfNoEntry: false })?.mode })
}

/**
 * The file to write for a folder's instructions. People who use several programs often make `AGENTS.md` a link to the file that another one
 * reads, such as `CLAUDE.md` beside it. It stays a link.
 */
export function instructionsFileIn({ at }: JudgedFolder): { file: HeldPath; isLinked: boolean } {
  const own = at(PROJECT_FILE_NAME)
  const isLink = lstatSync(own, { throwIfNoEntry: false })?.isSymbolicLink()
  const target = isLink ? path.normalize(readlinkSync(own)) : ''
  const isLinked = target !== '' && path.basename(target) === target && lstatSync(at(target), { throwIfNoEntry: false })?.isFile() === true
  return { file: isLinked ? at(target) : own, isLinked }
}
