import { fewQuoted } from '../../../../shared/few-named.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { flushOpenFile } from '../../../common/files/live/open-editors.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { askToDeleteForGood } from '../../../common/files/delete-for-good/ask-to-delete.ts'
import type { ClashAnswers, Clash } from '../page/placing/answer-clashes.ts'
import { placedMessage } from '../page/placing/placed-message.ts'
import { protectionBlocked } from '../page/placing/protection.ts'
import { allowThroughProtection, fileActionFailed } from './failures.ts'
import type { PageNow } from './page-now.ts'
import { saidWhilePlacing } from './said-while-placing.ts'
import { undoJournaled } from './undo.ts'
import { toastWithUndo } from './undo-toast.ts'

type Placing = {
  op: 'copy' | 'move'
  /** The path of the folder on this computer. */
  into: string
  /** Shows the file beside an open one. */
  isChosen?: boolean
  paths: readonly string[]
}

/** Copies or moves files of this computer into a folder. Nothing is changed until the person has answered every name clash. */
export async function placeFiles({ into: folder, isChosen, op, paths }: Placing, page: () => PageNow): Promise<boolean> {
  if (!paths.length) return false
  const folderName = nameOf(folder)
  const failed = op === 'copy' ? 'Couldn’t copy that' : 'Couldn’t move that'
  const asked = { folder, paths: Array.from(paths) }
  try {
    const clashes = await rpcClient.files.clashes.call({ op, ...asked })
    const answers = await page().ask(clashes, { folder: folderName, verb: op === 'copy' ? 'copying' : 'moving' })
    if (!answers) return false
    const work = { ...asked, resolutions: { ...answers }, replacing: agreedTo(clashes, answers) }
    await Promise.all(paths.map(flushOpenFile))
    return await placeNow(work)
  } catch (error) {
    fileActionFailed(failed, error)
    return false
  } finally {
    page().reread()
  }

  async function placeNow(work: Work): Promise<boolean> {
    const result = await saidWhilePlacing({ op, ...work }, () =>
      op === 'copy' ? rpcClient.files.copyInto.call(work) : rpcClient.files.moveInto.call(work),
    )

    const { failure, formerProjects, journalId, placed, protection, skipped, stayed, withoutTrash } = result
    const message = placedMessage(folderName, placed, skipped.filter(({ why }) => why === 'answered').length)
    const journalIds = journalId === null ? [] : [journalId]
    if (message)
      toastWithUndo(message, journalIds.length ? { journalIds, undo: () => void undoJournaled(journalIds, page) } : null, {
        ...(formerProjects.length && { description: noProjects(formerProjects) }),
      })
    if (protection) protectionBlocked(protection, allowThroughProtection)
    else if (failure !== null) toast.error(failed, { description: failure })
    tellStayed(stayed)
    tellChanged(
      skipped.flatMap(({ source, why }) => (why === 'changed' ? [source] : [])),
      work.resolutions,
    )
    if (withoutTrash.length)
      askToDeleteForGood({
        names: withoutTrash.map(nameOf),
        onDelete: async () => {
          await placeNow({ ...work, forGood: true, paths: withoutTrash })
          page().reread()
        },
      })
    if (!placed.length && !message && failure === null && !withoutTrash.length && skipped.every(({ why }) => why === 'already-there'))
      toast(paths.length === 1 ? `“${nameOf(paths[0])}” is already in “${folderName}”` : `These are already in “${folderName}”`)
    if (placed.length)
      page().selectThere(
        placed.map(({ path }) => path),
        isChosen,
      )
    return placed.length > 0
  }
}

type Work = Parameters<typeof rpcClient.files.copyInto.call>[0] & { resolutions: ClashAnswers }

const noProjects = (names: readonly string[]) =>
  names.length === 1 ? `“${names[0]}” is no longer a project.` : `${fewQuoted(names)} are no longer projects.`

/** Says what was left out of a copy, if anything was. */
export function tellStayed(stayed: string | null): void {
  if (stayed !== null) toast.error('Not everything could be copied', { description: stayed })
}

/** Identifies the files that the person agreed to replace, so that another file that has taken the place of one meanwhile is kept. */
function agreedTo(clashes: readonly Clash[], answers: ClashAnswers) {
  const replaced = clashes.flatMap(({ path, with: { identity } }) =>
    answers[path] === 'replace' && identity ? [[path, identity] as const] : [],
  )
  return Object.fromEntries(replaced)
}

function tellChanged(sources: readonly string[], answers: ClashAnswers): void {
  if (!sources.length) return
  const [first] = sources
  const what = sources.length === 1 ? `“${nameOf(first)}”` : `${sources.length} items`
  if (answers[first] === 'replace')
    toast.error(`Couldn’t replace ${what}`, { description: 'What’s there changed after you were asked, so it was left as it is.' })
  else toast.error(`Couldn’t find ${what} any more`, { description: 'Something else moved or deleted it in the meantime.' })
}
