/*
 * Carries out what a person does to files: rename, duplicate, make a folder, trash, delete for
 * good and place things into a folder. An action first waits until the disks concerned answer,
 * then runs its refusals, and only then touches anything; what it did goes to the journal for
 * undo. Failures reach the caller as `FileActionError` with a sentence to show. `clashes` and
 * `placeInto` share the checks in `refusePlacing`, so what is asked about and what is done are
 * judged alike.
 */
import { lstatSync } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { mkdir } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { osOf } from '../../../src/shared/os-conventions.ts'
import type { Disk } from '../disk/disk.ts'
import { whenDisksAnswer } from '../disk/when-disk-answers.ts'
import { workOnTree } from '../finder-placing/tree-work.ts'
import { whyNameRefused } from '../finder-placing/disk-names.ts'
import { executePlacing, fileSystemOps, type PlaceOutcome } from '../finder-placing/execute.ts'
import { gatherPlaceRequest, type PlaceAsked } from '../finder-placing/gather.ts'
import { numberedName } from '../finder-placing/names.ts'
import { clashesOf, planPlacing, refusalOf, type Clash } from '../finder-placing/plan.ts'
import type { ProtectionBlock } from '../write-or-block.ts'
import { renameExclusive } from './exclusive-rename/exclusive-rename.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from '../../base/files/identity.ts'
import { projectsDir } from '../../permissions/places/output-folder.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'
import { announcePersonsFile } from '../../base/files/persons-files.ts'
import { judgeOutOfTemp } from '../../shell/commands/git/out-of-temp.ts'
import { judgePlaces, refuseBusy, refuseKeptInPlace } from './kept-in-place.ts'
import { FileActionError, type FileActionServices } from './services.ts'
import { placeOfListed, type ListedThing } from './listed-thing.ts'
import { settleName } from './settle-name.ts'
import { deleteReplaced, trashReplaced, trashThing } from './trash/trash-thing.ts'
import { isOfTheDisk, whyFailed, whyShut } from './why-failed.ts'

/** `act` is the same for everything done by one press. */
type OneOfSeveral = ListedThing & { act?: string | undefined }

/**
 * The map below lives as long as the returned object. `trash` and `deleteForGood` therefore have
 * to be called on the same one, or the deletion finds no refusal and is turned down.
 */
export function createFileActions(services: FileActionServices) {
  const { disk, journal, leftovers, platform } = services
  /** What no trash could take, by path. Only such a thing may be deleted for good, after the person was asked. */
  const refusedByTrash = new Map<string, FileIdentity | null>()

  const answering = async (...paths: string[]) => {
    try {
      await untilDisksAnswer(paths, disk)
    } catch (error) {
      // No path is passed, because several may have been asked about: `sentence` takes the one
      // that the error itself carries.
      throw await sentence(error)
    }
  }

  /** Returns where the thing is that the person acts on. */
  const placeOf = async (thing: ListedThing) => {
    // Comes first, so that a relative path or one with a null character is refused before a disk
    // is asked.
    const listed = absolute(thing.path)
    await answering(listed)
    return placeOfListed({ ...thing, path: listed })
  }

  /** For the person's own action on a thing. */
  const named = async (at: string) => {
    try {
      await settleName(at)
    } catch (error) {
      throw await sentence(error, at)
    }
  }

  return {
    /** Where things are now that a window has listed. */
    async placesNow(things: readonly ListedThing[]): Promise<string[]> {
      await answering(...things.map(({ path }) => path))
      return fewAtOnce(things, 8, placeOfListed)
    },

    async rename({ name, ...thing }: ListedThing & { name: string }): Promise<{ path: string }> {
      refuseNoName(name, platform)
      const from = await placeOf(thing)
      // The name has passed `refuseNoName`, so the target stays in the same folder: `/a/b.txt`
      // with `c.txt` gives `/a/c.txt`, while `../c.txt` was refused for its slash.
      const to = path.join(path.dirname(from), name)
      // Only the very same spelling ends here, with nothing recorded. A change from `a.txt` to
      // `A.txt` goes on as a real rename.
      if (to === from) return { path: to }
      refuseKeptInPlace([from], services)
      await named(from)
      // Judges the new place only. The old one is covered by `refuseKeptInPlace`, which also
      // refuses the app's own data.
      refuseOwnData(judgePlaces(services).isOwnData(to))
      await refuseBusy([from], services)
      // Read while the thing is still at its old path. If it is null, there is nothing an undo
      // could recognise, so no entry is made below.
      const identity = await identityOf(from)
      try {
        await renameExclusive(from, to)
      } catch (error) {
        // Goes from the most telling reason to the most general: the name is taken, the name
        // doesn't work on this disk, and last whatever else went wrong, told about the old name.
        throw codeOf(error) === 'EEXIST' ? taken(name, error) : (unfitFor(to, error) ?? (await sentence(error, from)))
      }
      if (identity) journal.record({ kind: 'rename', from, to, identity })
      return { path: to }
    },

    /** `stayed` names what was left out of the copy. */
    async duplicate({ act, ...thing }: OneOfSeveral): Promise<{ path: string; stayed: string | null }> {
      const from = await placeOf(thing)
      refuseKeptInPlace([from], services)
      await named(from)
      await refuseShut(path.dirname(from))
      const outcome = await place({ op: 'copy', folder: path.dirname(from), paths: [from] })
      const [made] = outcome.journal?.kind === 'copy' ? outcome.journal.made : []
      // An empty or absent list leaves `made` undefined, which counts as failure even if no reason
      // came with it. It also keeps the journal from getting an empty list, whose first path it
      // reads.
      if (!made) throw new FileActionError('FILE_SYSTEM_ERROR', outcome.failure ?? `“${path.basename(from)}” couldn’t be copied.`)
      journal.record({ kind: 'duplicate', made: [made] }, act)
      return { path: made.path, stayed: outcome.stayed }
    },

    /** Uses the system's name for a new folder unless given one. */
    async newFolder({ folder, name }: { folder: string; name?: string }): Promise<{ path: string }> {
      if (name !== undefined) refuseNoName(name, platform)
      const parent = absolute(folder)
      await answering(path.join(parent, 'new'))
      const { isOwnData, isOwnDataFolder } = judgePlaces(services)
      // Without a name only the folder is judged, since `makeFolder` picks the name later.
      refuseOwnData(isOwnDataFolder(parent) || (name !== undefined && isOwnData(path.join(parent, name))))
      const made = await makeFolder(parent, name, platform)
      const identity = await identityOf(made)
      if (identity) journal.record({ kind: 'new-folder', made, identity })
      announcePersonsFile({ at: made })
      return { path: made }
    },

    async trash({ act, ...thing }: OneOfSeveral): Promise<{ journalId: string | null }> {
      const from = await placeOf(thing)
      refuseKeptInPlace([from], services)
      await named(from)
      await refuseBusy([from], services)
      try {
        const thing = await atPersonsPlace(from, (place) => trashThing(place, services))
        // `from` stands after the spread, so the entry names the path worked on here, whatever the
        // result of `trashThing` holds.
        return { journalId: journal.record({ kind: 'trash', ...thing, from }, act).id }
      } catch (error) {
        const told = await sentence(error, from)
        if (!noTrashIn(error)) throw told
        // Remembers which thing was refused, not just its path. A null identity is stored too, and
        // makes `deleteForGood` decline.
        refusedByTrash.set(from, await identityOf(from))
        throw new FileActionError('NO_TRASH', told.message, error)
      }
    },

    /** Deletes a thing that `trash` couldn't move to any trash. */
    async deleteForGood({ path: given }: { path: string }): Promise<void> {
      const from = absolute(given)
      await answering(from)
      refuseKeptInPlace([from], services)
      await refuseBusy([from], services)
      const refused = refusedByTrash.get(from)
      const isDeleted = await atPersonsPlace(from, async ({ at }) => {
        // Compares again right before removing, because another thing may have taken this path
        // while the person was being asked. False is not an error here; it leads to the refusal
        // below.
        if (!refused || !isSameFileIdentity(await identityOf(at), refused)) return false
        await workOnTree('remove', { at })
        return true
      }).catch(async (error: unknown) => {
        throw await sentence(error, from)
      })
      // `isDeleted` already implies `refused`, but the type checker can't carry that out of the
      // callback, and the entry below needs an identity that isn't null.
      if (!refused || !isDeleted)
        throw new FileActionError('FILE_SYSTEM_ERROR', `“${path.basename(from)}” changed after you were asked, so it was left as it is.`)
      // Cleared only after success: a failed deletion can be tried again, a finished one can't be
      // repeated for whatever comes to this path next.
      refusedByTrash.delete(from)
      journal.record({ kind: 'trash', from, identity: refused, trashed: null, isDeleted: true })
    },

    /**
     * What the person has to decide before things go into a folder. Refuses first what can't be done anyway, so that nobody is asked in
     * vain.
     */
    async clashes(asked: PlaceAsked): Promise<Clash[]> {
      const folder = await refusePlacing(asked)
      const request = await gather(asked)
      const refusal = refusalOf(request)
      if (refusal !== undefined) throw new FileActionError('CANNOT_PLACE', refusal)
      const { keptInPlace } = judgePlaces(services)
      const isKept = ({ name }: Clash) => keptInPlace(path.join(folder, name)) !== undefined
      // Can only turn `replaceable` off. A clash that the plan would let go still can't be
      // replaced if what stands in the folder has to stay.
      return clashesOf(request).map((clash) => ({ ...clash, replaceable: clash.replaceable && !isKept(clash) }))
    },

    /** With `forGood`, what is replaced is deleted, because there is no trash for it. */
    async placeInto({ forGood = false, ...asked }: PlaceAsked & { forGood?: boolean }): Promise<PlaceResult> {
      // Runs the checks again even after `clashes`: time has passed, and the answers may now name
      // things to replace, whose places have to be judged as well.
      const folder = await refusePlacing(asked)
      const since = Date.now()
      const { journal: action, ...outcome } = await place(asked, forGood)
      await judgeOutOfTemp(outcome.placed.map(({ from, path: to }) => ({ from, to })))
      // Asked only after a failure. An error in this lookup is dropped, so that it can't hide the
      // outcome of the placing.
      const protection = outcome.failure === null ? undefined : await services.confirmedBlock?.(folder, since).catch(() => undefined)
      // Doesn't depend on `failure`: if the placing stopped but still handed back an action, that
      // one is recorded.
      const recorded = action && journal.record(action)
      // The folder check looks at the new path, since the old one is empty after a move. If
      // projects are in `/w/p`, moving `/w/p/site` to `/w/old/site` lists `site`.
      const left = outcome.placed.filter(({ from, how, path: to }) => how === 'moved' && isFolder(to) && isProject(from) && !isProject(to))
      return {
        ...outcome,
        formerProjects: left.map(({ from }) => path.basename(from)),
        protection: protection ?? null,
        // What was deleted for good is told by the undo keys, but nothing offers to bring it back.
        journalId: recorded && !forGood ? recorded.id : null,
      }
    },
  }

  /** Whether whatever folder is at a path is a project. */
  function isProject(at: string): boolean {
    const root = services.workspaceFolder()
    // Compares paths only, and only the direct parent: with projects in `/w/p`, `/w/p/site` is one
    // and `/w/p/site/src` is not.
    return root !== undefined && services.pathKey(path.dirname(at)) === services.pathKey(projectsDir(root))
  }

  /** Throws if one of the things has to stay where it is. Returns the folder. */
  async function refusePlacing({ answers, folder: into, op, paths: given }: PlaceAsked): Promise<string> {
    const paths = given.map(absolute)
    const folder = absolute(into)
    await answering(...paths, path.join(folder, 'new'))
    // Answers are keyed by the paths as given, so the lookup uses `given` and not the resolved
    // `paths`.
    const replaced = given.filter((at) => answers?.[at] === 'replace').map((at) => path.join(folder, path.basename(at)))
    // What leaves its place or gets replaced. With `/a/x` going to `/b` and the answer `replace`,
    // a copy displaces `/b/x`, a move both `/a/x` and `/b/x`.
    const displaced = [...(op === 'move' ? paths : []), ...replaced]
    refuseKeptInPlace(displaced, services)
    const { isOwnData, isOwnDataFolder } = judgePlaces(services)
    refuseOwnData(isOwnDataFolder(folder) || paths.some(isOwnData))
    await refuseBusy(displaced, services)
    // Checked once for all things, and before the person is asked about names.
    await refuseShut(folder)
    return folder
  }

  async function gather(asked: PlaceAsked) {
    try {
      return await gatherPlaceRequest(asked)
    } catch (error) {
      throw await sentence(error, asked.folder, 'read')
    }
  }

  async function place(asked: PlaceAsked, forGood = false): Promise<PlaceOutcome> {
    const plan = planPlacing(await gather(asked))
    if ('refusal' in plan) throw new FileActionError('CANNOT_PLACE', plan.refusal)
    const operations = fileSystemOps(leftovers, forGood ? deleteReplaced(leftovers) : trashReplaced(services))
    const { folder, op, paths } = asked
    const note = services.placingNotes?.begin({ folder, op, paths })
    // Leads from a staging path back to its source, so that the note hears of the thing the person
    // chose. Steps without staging fall back to the path itself.
    const sources = new Map(plan.steps.flatMap((step) => ('staging' in step ? [[step.staging, step.source] as const] : [])))
    try {
      return await executePlacing(op, plan.steps, {
        ...operations,
        async place(thing, at) {
          await operations.place(thing, at)
          // Told only after the operation succeeded; a throw above skips it.
          note?.placed(sources.get(thing) ?? thing)
        },
      })
    } finally {
      note?.end()
    }
  }
}

/** One silent look doesn't mean that a disk is gone: a busy computer can hold up the process that looks. So it gets a second chance. */
export const untilDisksAnswer = (paths: readonly string[], disk: Disk): Promise<void> =>
  whenDisksAnswer(paths, disk).catch(() => whenDisksAnswer(paths, disk))

type PlaceResult = Omit<PlaceOutcome, 'journal'> & {
  /** The names of projects that were moved to where they are none. */
  formerProjects: string[]
  protection: ProtectionBlock | null
  journalId: string | null
}

/**
 * Looks at a link itself, so a link to a folder is not a folder. False if nothing is there.
 */
const isFolder = (at: string) => lstatSync(at, { throwIfNoEntry: false })?.isDirectory() ?? false

async function makeFolder(parent: string, given: string | undefined, platform: NodeJS.Platform): Promise<string> {
  const first = given ?? (osOf(platform) === 'mac' ? 'untitled folder' : 'New folder')
  // Making the folder is itself the test whether a name is free, so nothing can slip in between.
  // Only the default name counts on, from 2; a given one fails at the first clash.
  for (let number = 1; ; number++) {
    const made = path.join(parent, number === 1 ? first : numberedName(first, number, platform))
    try {
      await atPersonsPlace(made, ({ at }) => mkdir(at))
      return made
    } catch (error) {
      // A missing entry here means the parent, so the sentence names that instead of the new
      // folder.
      if (codeOf(error) !== 'EEXIST') throw unfitFor(made, error) ?? (await sentence(error, codeOf(error) === 'ENOENT' ? parent : made))
      if (given !== undefined) throw taken(given, error)
    }
  }
}

function absolute(given: string): string {
  if (!path.isAbsolute(given) || given.includes('\0'))
    throw new FileActionError('FILE_SYSTEM_ERROR', 'This is not a place on this computer.')
  return path.resolve(given)
}

/** Throws unless the name is a single name that leads neither up nor down. */
export function refuseNoName(name: string, platform: NodeJS.Platform): void {
  // Without a match `kept` is undefined. `a:b?` is refused for its colon on Windows and passes
  // elsewhere, where only the slash is barred.
  const [kept] = (platform === 'win32' ? /[<>:"/\\|?*]/ : /\//).exec(name) ?? []
  if (kept) throw new FileActionError('FILE_SYSTEM_ERROR', `A name can’t have “${kept}” in it.`)
  // Windows drops dots and spaces at the end, so the thing would get another name than the one
  // asked for.
  const isBad = !name.trim() || name === '.' || name === '..' || name.includes('\0') || (platform === 'win32' && /[. ]$/.test(name))
  if (isBad) throw new FileActionError('FILE_SYSTEM_ERROR', 'This can’t be a name here.')
}

async function refuseShut(folder: string) {
  const why = await whyShut(folder)
  if (why) throw new FileActionError('CANNOT_PLACE', toSentence(why))
}

function refuseOwnData(isOwn: boolean) {
  if (isOwn) throw new FileActionError('CANNOT_PLACE', 'Tesselwick saves its own data there.')
}

/** Whether something failed because of its new name. */
function unfitFor(at: string, cause: unknown): FileActionError | undefined {
  // A fault of the disk is never blamed on the name. Undefined lets callers go on to the general
  // sentence.
  const why = isOfTheDisk(cause) ? undefined : whyNameRefused(path.dirname(at), path.basename(at))
  return why === undefined
    ? undefined
    : new FileActionError('FILE_SYSTEM_ERROR', `“${path.basename(at)}” doesn’t work here: ${why}.`, cause)
}

const taken = (name: string, cause: unknown) =>
  new FileActionError('FILE_SYSTEM_ERROR', `Something named “${name}” is already there.`, cause)

/** Turns a file system error into a sentence for the person that names the thing concerned. */
export async function sentence(error: unknown, at = pathOf(error), doing?: 'change' | 'read'): Promise<FileActionError> {
  const why = await whyFailed(error, at, doing)
  // Puts the name in place of the first separate “it”: “it is locked” for `/a/b.txt` becomes
  // “b.txt” is locked. The whole path stands in where there is no last part, as for `/`.
  const named = at ? why.replace(/\bit\b/, `“${path.basename(at) || at}”`) : why
  return new FileActionError(isOfTheDisk(error) ? 'STORAGE_ERROR' : 'FILE_SYSTEM_ERROR', toSentence(named), error)
}
const pathOf = (error: unknown) => (error as NodeJS.ErrnoException | null)?.path ?? ''
/**
 * Needs at least one character, and adds the full stop itself, so the words must come without one.
 */
export const toSentence = (words: string) => `${words[0].toUpperCase()}${words.slice(1)}.`
