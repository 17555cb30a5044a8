import type { createStore } from 'jotai'
import { ulid } from 'ulid'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Draft, DraftOp } from '../../../../shared/drafts.ts'
import { applyDraftOpsAtom, draftsAtom } from '../../../atoms/drafts.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { pathOf } from '../../composer/attachments/attached-item.ts'
import { createDraftFolder, isInside, type LooseFile } from '../../composer/attachments/draft-folder.ts'
import { EMPTY, type ComposerSnapshot } from '../../composer/composer-box.ts'
import { contentOf, fieldsOf, isSame, isWrittenElsewhere, pathsOf, type DraftContent } from '../../composer/draft-content.ts'
import { createUnsavedContent } from '../../composer/unsaved-content.ts'

type ReplyDraftOptions = { chatId: ChatId; store: Pick<ReturnType<typeof createStore>, 'get' | 'set'>; now?: () => number }

/**
 * What one reply box holds, as a draft of its chat: there again after a restart, and the same in every window that shows the chat
 * and has no other words in its box. What is being sent is claimed first, so that no crash can lose or double it.
 */
export function createReplyDraft({ chatId, now = Date.now, store }: ReplyDraftOptions) {
  /** The draft that has what the box shows; none while that is empty. */
  let bound: string | undefined
  /** What the draft and the box last agreed on; nothing when the box's words could not be written. */
  let agreed: DraftContent | undefined = EMPTY
  /** What the box holds now. */
  let inBox: DraftContent = EMPTY
  /** When the box was emptied. What lay aside by then does not come into it by itself. */
  let emptiedAt = -Infinity
  /** The drafts of sends that may still give their words back to the box. */
  const underWay = new Set<string>()
  /** Drafts whose words the box has taken in. Each stays on the disk until the box's own draft is there. */
  const takenIn = new Set<string>()
  const unsaved = createUnsavedContent(() => flush().catch(captureException), now)
  const folder = createDraftFolder()

  const apply = (ops: readonly DraftOp[]): Promise<void> => store.set(applyDraftOpsAtom, ops)
  const isOther = ({ id }: Draft) => !underWay.has(id) && !takenIn.has(id)
  const unsent = () => store.get(draftsAtom).filter((draft) => draft.chatId === chatId && draft.sendingTo === undefined && isOther(draft))
  const held = () => unsent().find(({ id }) => id === bound)
  /** Whether the box shows something that lies in a draft's own folder, and goes with it. */
  const showsFileOf = ({ folder: its }: Draft) => inBox.items.some((item) => isInside(pathOf(item), its))
  /** The draft that the box may write over: not one in which another window has written in the same moment. */
  const heldAlone = () => {
    const draft = held()
    return draft && isWrittenElsewhere(draft, agreed) ? undefined : draft
  }
  /** The draft that the box is to show. While it is empty, that is what is being written in another window. */
  const toShow = () => {
    const isFree = bound === undefined && !underWay.size && inBox.prompt.trim() === '' && !inBox.items.length
    return isFree ? newest(unsent().filter(({ updatedAt }) => updatedAt > emptiedAt)) : held()
  }
  const bind = (draft: Draft | undefined): ComposerSnapshot => {
    bound = draft?.id
    if (!draft) emptiedAt = now()
    const content = draft ? contentOf(draft) : EMPTY
    agreed = content
    inBox = content
    return content
  }
  const newDraft = ({ items, prompt }: DraftContent): Draft => {
    const attached = pathsOf(items)
    return { id: ulid(), chatId, createdAt: now(), updatedAt: now(), words: prompt, ...(attached.length > 0 && { attached }) }
  }

  async function save(content: DraftContent): Promise<void> {
    const draft = heldAlone()
    const ops: DraftOp[] = []
    if (isEmpty(content)) {
      bound = undefined
      emptiedAt = now()
      if (draft) ops.push({ type: 'remove', id: draft.id })
    } else if (draft) {
      ops.push(updateOf(draft, content))
    } else {
      const made = newDraft(content)
      bound = made.id
      ops.push({ type: 'create', draft: made })
    }
    await write(content, ops)
  }
  const updateOf = (draft: Draft, content: DraftContent): DraftOp => ({
    type: 'update',
    id: draft.id,
    at: now(),
    set: fieldsOf(draft, content),
  })
  async function write(content: DraftContent, ops: readonly DraftOp[]): Promise<void> {
    agreed = content
    try {
      await apply(ops)
      await dropTakenIn()
    } catch (error) {
      // A full disk keeps them from their file alone: the draft has them, and its file will.
      const draft = held()
      if (agreed === content && !(draft && isSame(contentOf(draft), content))) agreed = undefined
      throw error
    }
  }
  async function dropTakenIn(): Promise<void> {
    const dropped = store.get(draftsAtom).filter((draft) => takenIn.has(draft.id) && !showsFileOf(draft))
    await apply(dropped.map(({ id }) => ({ type: 'remove', id })))
    for (const { id } of dropped) takenIn.delete(id)
  }
  /** Writes what waits to be written, now, and what could not be written before. */
  async function flush(): Promise<void> {
    const content = unsaved.take() ?? (agreed ? undefined : inBox)
    if (content) await save(content)
  }

  return {
    folder,
    /** The draft that has what the box shows. */
    held,
    /** What the box opens with. */
    open(): ComposerSnapshot {
      const draft = newest(unsent())
      return draft ? bind(draft) : EMPTY
    },
    flush: () => void flush().catch(captureException),
    /** Takes in what the box holds after a change. */
    keep(content: DraftContent): void {
      const draft = held()
      if (draft) folder.tidy(draft, inBox.items, content.items)
      inBox = content
      unsaved.hold(agreed && isSame(content, agreed) ? undefined : content)
    },
    /** Puts pasted bytes into the draft's folder and answers where they lie; nothing when they are not the draft's by then. */
    keepFile: async (file: LooseFile): Promise<string | undefined> => {
      try {
        const draft = held() ?? newDraft(inBox)
        if (!held()) {
          bound = draft.id
          agreed = inBox
          await apply([{ type: 'create', draft }])
        }
        const path = await folder.put(draft.id, file)
        return bound === draft.id ? path : undefined
      } catch (error) {
        captureException(error)
        return undefined
      }
    },
    /** What the box is to show after another window changed the drafts; nothing while it has words of its own. */
    follow(): ComposerSnapshot | undefined {
      if (unsaved.isWaiting() || !agreed) return undefined
      const draft = toShow()
      // Without one, what it had was sent or discarded elsewhere.
      if (!draft) return bound === undefined ? undefined : bind(undefined)
      return draft.id === bound && isSame(contentOf(draft), agreed) ? undefined : bind(draft)
    },
    /** Other replies that were begun in this chat: those older than the one on show, and then the newer ones, so that each has its turn. */
    others(): Draft[] {
      const shown = toShow()?.id
      const all = unsent().toReversed()
      const at = all.findIndex(({ id }) => id === shown)
      return [...all.slice(at + 1), ...all.slice(0, Math.max(0, at))].filter((draft) => !isEmpty(contentOf(draft)))
    },

    /** Claims what is being sent. The message may be made once `claimed` is settled: then no restart sends or shows it again. */
    beginReplySend(content: DraftContent): { draftId: string; claimed: Promise<void> } {
      unsaved.take()
      const known = heldAlone()
      const draft = known ?? newDraft(content)
      const ops: DraftOp[] = [
        known ? updateOf(known, content) : { type: 'create', draft },
        { type: 'claim', id: draft.id, chatId, at: now(), words: content.prompt },
      ]
      underWay.add(draft.id)
      bind(undefined)
      return { draftId: draft.id, claimed: Promise.all([apply(ops), folder.whenTidy()]).then(() => {}) }
    },
    /** Ends a send. One that failed has given its words back to the box before. */
    async settleReplySend({ draftId, ok }: { draftId: string; ok: boolean }): Promise<void> {
      underWay.delete(draftId)
      try {
        if (ok) {
          await apply([{ type: 'sent', id: draftId }])
          return await dropTakenIn()
        }
        const [failed, since] = [store.get(draftsAtom).find(({ id }) => id === draftId), heldAlone()]
        if (!failed) return await flush()
        // One draft has all that the box shows now. What was pasted into the failed one lies in its folder: then it is that.
        const [kept, other] = since && !showsFileOf(failed) ? [since, failed] : [failed, since]
        const content = unsaved.take() ?? inBox
        if (other) takenIn.add(other.id)
        bound = kept.id
        await write(content, [{ type: 'release', id: draftId }, updateOf(kept, content)])
        // Only a marked place went with it.
        if (isEmpty(content) && bound === kept.id) await save(content)
      } catch (error) {
        captureException(error)
      }
    },
    /** Puts the box's words aside and answers another reply in their place. */
    swapInReplyDraft(draftId: string): ComposerSnapshot | undefined {
      void flush().catch(captureException)
      const draft = unsent().find(({ id }) => id === draftId)
      return draft && bind(draft)
    },
  }
}
export type ReplyDraft = ReturnType<typeof createReplyDraft>

const newest = (drafts: readonly Draft[]) =>
  drafts.reduce<Draft | undefined>((one, other) => (one && one.updatedAt > other.updatedAt ? one : other), undefined)

const isEmpty = ({ items, prompt }: DraftContent) => prompt.trim() === '' && !pathsOf(items).length
