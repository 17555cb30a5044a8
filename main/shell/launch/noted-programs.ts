import { lstat, realpath } from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import { readdir } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { atPlace, holdChild, placeInHeldFolder, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { z } from 'zod'
import { captureCall, currentCall } from '../../base/turns/call-context.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { ownChanges, type OwnChanges } from '../changes/own-changes.ts'
import { pathOutOfSandbox } from '../paths/sandbox-paths.ts'
import { CHANNEL_TOKEN_VARIABLE, CHANNEL_VARIABLE, openScriptChannel } from './script-channel.ts'

// Some systems don't report what programs change. There, the agents' `rm` and `mv` tell the app what they were asked to do before they do it
// (`noted-program.ts`), so that Undo brings back what they remove, replace and move.

const NOTES_VARIABLE = 'TESSELWICK_NOTES'

const escaped = z.string().transform((text) => decodeURIComponent(text))
const RequestSchema = z.object({ program: z.enum(['mv', 'rm']), folder: escaped, args: z.array(escaped) })

/** Answers the call's `rm` and `mv`. Returns nothing if the system reports what they do, or if nobody could undo it. */
export async function openProgramNotes(): Promise<{ env: Record<string, string>; close: () => void } | undefined> {
  const changes = ownChanges()
  if (!changes || currentCall().changes?.isReported) return undefined
  const inContext = captureCall()
  const { close, handOver } = await openScriptChannel((request) =>
    inContext(async () => {
      const { args, folder, program } = RequestSchema.parse(request)
      const { names, options, target } = wordsOf(args)
      await (program === 'rm' ? removing(names, folder, changes) : moving({ names, options, target }, folder, changes))
      return { result: 'noted' }
    }),
  )
  const { [CHANNEL_TOKEN_VARIABLE]: token, [CHANNEL_VARIABLE]: address } = handOver.env
  return { env: { [NOTES_VARIABLE]: `${address}/${token}` }, close }
}

type Words = { names: string[]; options: string[]; target?: string | undefined }

function wordsOf(args: readonly string[]): Words {
  const end = args.indexOf('--')
  const [before, after] = end < 0 ? [args, []] : [args.slice(0, end), args.slice(end + 1)]
  const named = before.findIndex((word) => word === '-t' || word === '--target-directory')
  const target = named < 0 ? before.find((word) => word.startsWith('--target-directory='))?.replace(/^[^=]*=/, '') : before[named + 1]
  const names = before.filter((word, at) => !/^-./.test(word) && !(named >= 0 && at === named + 1))
  return { names: [...names, ...after], options: before.filter((word) => /^-./.test(word)), target }
}

async function removing(names: readonly string[], folder: string, changes: OwnChanges) {
  for (const name of names) await at(name, folder, (place) => removed(place, changes))
}

async function removed(place: Place, changes: OwnChanges): Promise<void> {
  if ((await look(place.at)).isDirectory()) {
    using held = holdChild(place)
    for (const name of await readdir(held)) await removed(placeInHeldFolder(held, name), changes)
  }
  await changes.removes(place, true)
}

/** These replace nothing, or keep a copy of it. */
const REPLACES_NOTHING = /^(?:-[a-zA-Z]*[bin]|--backup|--interactive|--no-clobber)/

async function moving({ names, options, target }: Words, folder: string, changes: OwnChanges) {
  const last = target ?? names.at(-1)
  const things = target === undefined ? names.slice(0, -1) : names
  if (last === undefined || options.some((option) => REPLACES_NOTHING.test(option))) return
  const isFolder = await look(path.join(await realFolder(last, folder), path.basename(last))).then(
    (stats) => stats.isDirectory() || stats.isSymbolicLink(),
    () => false,
  )
  for (const name of things)
    await at(name, folder, (from) => at(isFolder ? `${last}/${path.basename(name)}` : last, folder, (to) => changes.moves(from, to)))
}

const look = promisify(lstat)
/** Follows links before it goes up by `..`, as the system does. */
const realFolder = (name: string, folder: string) =>
  promisify(realpath.native)(pathOutOfSandbox(`${name.startsWith('/') ? '' : `${folder}/`}${name.replace(/[^/]*\/*$/, '')}`))

/** Works on what a program has named. What it can't change, it will refuse itself. */
async function at(name: string, folder: string, work: (place: Place) => Promise<void>): Promise<void> {
  const { nativeReach } = currentCall()
  const judge = (real: string) => {
    if (nativeReach && reachOf(nativeReach.rules, real, 'write').level !== 'allow') throw withCode('EACCES', `${real} may not be changed`)
  }
  if (/(?:^|\/)\.{0,2}\/*$/.test(name.replace(/(?<=[^/])\/+$/, ''))) return
  try {
    const place = path.join(await realFolder(name, folder), path.basename(name))
    judge(place)
    await atPlace(place, { follow: false, judge }, work)
  } catch {
    // The computer's own program says why it can't do this.
  }
}
