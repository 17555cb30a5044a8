import { ORPCError } from '@orpc/client'
import { nameOf } from '../../../../shared/host-path.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { flushOpenFile } from '../../../common/files/live/open-editors.ts'
import { mayRename } from '../../../common/files/changed-ending/ask-about-ending.ts'
import { followMoved } from '../../../common/files/moved/follow-moved.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { askToDeleteForGood } from '../../../common/files/delete-for-good/ask-to-delete.ts'
import type { ListingEntry } from '../listing/contracts.ts'
import { outermost } from '../../../common/files/listing/selection.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { hostPathIn, listingPathOf, RECENTS } from '../page/host-paths.ts'
import { fileActionFailed, keptInPlaceToast, someFailed } from './failures.ts'
import { setFilesCut } from '../../../common/files/files-cut.ts'
import { eachInOneAct } from './one-act.ts'
import type { PageNow } from './page-now.ts'
import { tellStayed } from './place-files.ts'
import { undoJournaled } from './undo.ts'
import { toastWithUndo } from './undo-toast.ts'

type Entries = readonly ListingEntry[]

/** The actions on the selected rows of a page. Each reports its own result to the person. */
export function createFileChanges(page: () => PageNow) {
  /**
   * The paths of entries, and the keys of what was listed there. Entries inside a selected folder are left out, because the folder includes
   * them.
   */
  const thingsOf = (entries: Entries) =>
    outermost(entries).flatMap((entry) => {
      const path = page().hostPathOf(entry)
      return path === undefined ? [] : { key: entry.key, path }
    })

  /** Puts files on the clipboard, and returns what is there. */
  async function copyThings(things: ReturnType<typeof thingsOf>) {
    const paths = await rpcClient.files.placesNow.call({ things })
    await rpcClient.files.copyToClipboard.call({ paths })
    return things.map(({ key }, index) => ({ chosenAt: Date.now(), key, path: paths[index] }))
  }

  /** Returns a function that tells whether the person is still in the current folder. */
  function watchFolder(): () => boolean {
    const { current, root } = page()
    return () => page().root === root && page().current === current
  }

  /** Whether one of the entries can't be moved or changed. If so, tells the person why. */
  function isKept(entries: Entries, message: string): boolean {
    const reason = page().keptReasonOf(entries)
    if (reason) keptInPlaceToast(message, reason)
    return reason !== undefined
  }

  /** The listing path of an entry after it got another name in the same folder. */
  const siblingPath = ({ kind, parentPath }: ListingEntry, hostPath: string) =>
    page().root === RECENTS ? listingPathOf(RECENTS, hostPath, false)! : parentPath + nameOf(hostPath) + (kind === 'folder' ? '/' : '')

  /** Asks whether to delete what no trash can take. */
  function offerToDelete(refused: readonly { path: string; error: Error }[]) {
    const left = new Set(refused.map(({ path }) => path))
    askToDeleteForGood({
      names: Array.from(left, nameOf),
      reason: refused[0].error.message,
      onDelete: async () => {
        try {
          for (const path of Array.from(left)) {
            await rpcClient.files.deleteForGood.call({ path })
            left.delete(path)
          }
        } finally {
          page().reread()
        }
      },
    })
  }

  return {
    /** Returns the row's new path. Rejects if the file couldn't be renamed, so that the name field opens again. */
    rename: async (entry: ListingEntry, name: string): Promise<string> => {
      const from = page().hostPathOf(entry)
      if (from === undefined) throw new Error('Nothing on this computer to rename')
      if (entry.kind === 'file' && !(await mayRename(entry.name, name))) throw new Error('The file keeps its ending')
      try {
        await flushOpenFile(from)
        const { path: to } = await rpcClient.files.rename.call({ key: entry.key, name, path: from })
        const row = siblingPath(entry, to)
        followMoved({ from, to })
        page().go({ type: 'rename', from: entry.path, to: row })
        return row
      } catch (error) {
        fileActionFailed(`Couldn’t rename “${entry.name || entry.path}”`, error)
        throw error
      } finally {
        page().reread()
      }
    },

    async duplicate(entries: Entries): Promise<void> {
      const failed = 'Couldn’t make a copy'
      if (isKept(entries, failed)) return
      const picked = outermost(entries)
      const isHere = watchFolder()
      const failures = await eachInOneAct(picked, async (entry, act) => {
        const path = page().hostPathOf(entry)
        if (path === undefined) return
        await flushOpenFile(path)
        const copy = await rpcClient.files.duplicate.call({ act, key: entry.key, path })
        tellStayed(copy.stayed)
        if (picked.length !== 1 || !isHere()) return
        const row = siblingPath(entry, copy.path)
        page().select([row])
        page().choose([row])
      })
      if (failures.length)
        someFailed(
          failed,
          failures.map(({ each, error }) => ({ error, name: each.name || each.path })),
        )
      else page().focusBrowser()
      page().reread()
    },

    async copyFiles(entries: Entries): Promise<void> {
      const things = thingsOf(entries)
      if (!things.length) return
      try {
        await copyThings(things)
        setFilesCut([])
        page().focusBrowser()
      } catch (error) {
        fileActionFailed('Couldn’t copy that', error)
      }
    },

    /** Only remembers the files. The next paste moves them. */
    async cutFiles(entries: Entries): Promise<void> {
      const things = thingsOf(entries)
      if (!things.length || isKept(entries, 'Couldn’t move that')) return
      try {
        setFilesCut(await copyThings(things))
        page().focusBrowser()
      } catch (error) {
        fileActionFailed('Couldn’t cut that', error)
      }
    },

    async trash(entries: Entries): Promise<void> {
      const { trash } = osConventions()
      const failed = `Couldn’t move that to the ${trash}`
      const picked = outermost(entries)
      const things = thingsOf(picked)
      if (!things.length || isKept(picked, failed)) return
      const next = page().listing?.rowAfter(picked.map(({ path }) => path)) ?? null
      const isHere = watchFolder()
      const moved: string[] = []
      const journalIds: string[] = []
      const refused: { path: string; error: Error }[] = []
      const failures = await eachInOneAct(things, async ({ key, path }, act) => {
        await flushOpenFile(path)
        try {
          const { journalId } = await rpcClient.files.trash.call({ act, key, path })
          moved.push(path)
          if (journalId !== null) journalIds.push(journalId)
        } catch (error) {
          if (!(error instanceof ORPCError) || error.code !== 'NO_TRASH') throw error
          refused.push({ path, error })
        }
      })
      if (refused.length) offerToDelete(refused)
      if (failures.length)
        someFailed(
          failed,
          failures.map(({ each, error }) => ({ error, name: nameOf(each.path) })),
        )
      else if (refused.length) page().focusBrowser()
      else {
        const { besideFile, choose } = page()
        if (isHere()) selectNext(next, picked, page())
        if (next !== null && moved.some((path) => path === besideFile)) choose([next])
        page().focusBrowser()
      }
      page().reread()
      if (!moved.length) return
      const message = moved.length === 1 ? `Moved “${nameOf(moved[0])}” to the ${trash}` : `Moved ${moved.length} items to the ${trash}`
      toastWithUndo(message, journalIds.length === moved.length ? { journalIds, undo: () => void undoJournaled(journalIds, page) } : null)
    },

    /** Copies the paths as text, one per line. Without entries, copies the path of the current folder. */
    async copyPath(entries: Entries): Promise<void> {
      const { current, root } = page()
      const paths = entries.length ? entries.flatMap((entry) => page().hostPathOf(entry) ?? []) : [hostPathIn(root, current) ?? '']
      const text = paths.filter(Boolean).join('\n')
      if (!text) return
      await navigator.clipboard
        .writeText(text)
        .catch((cause: unknown) => toast.error(paths.length > 1 ? 'Couldn’t copy the paths' : 'Couldn’t copy the path', { cause }))
    },

    /** Creates a folder and starts renaming it. */
    async newFolder(): Promise<void> {
      const { listing, root } = page()
      const into = listing?.folderOnScreen() ?? page().current
      const isHere = watchFolder()
      const folder = hostPathIn(root, into)
      if (folder === undefined) return
      try {
        const { path } = await rpcClient.files.newFolder.call({ folder })
        page().reread()
        if (!isHere()) return
        const row = `${into}${nameOf(path)}/`
        page().select([row])
        page().listing?.rename(row)
      } catch (error) {
        fileActionFailed('Couldn’t make a folder', error)
      }
    },
  }
}

/** Selects a row after others are gone, if there is one. */
function selectNext(next: string | null, gone: Entries, { current, go, select }: PageNow): void {
  // In columns, a selected folder is the current one.
  const left = next === null && gone.find(({ kind, path }) => kind === 'folder' && current.startsWith(path))
  if (left) go({ type: 'walk', path: left.parentPath })
  select(next === null ? [] : [next])
}
