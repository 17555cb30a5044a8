import type { createStore } from 'jotai'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Draft, DraftOp } from '../../../../../shared/drafts.ts'
import { applyDraftOpsAtom, draftsAtom } from '../../../../common/base/drafts.ts'
import { captureException } from '../../../../common/base/capture.ts'
import { pathOf } from '../../../../common/attachments/attached-item.ts'
import { createDraftFolder, isInside, type LooseFile } from '../../composer/attachments/draft-folder.ts'
import { EMPTY, type ComposerSnapshot } from '../../composer/composer-box.ts'
import {
  contentOf,
  fieldsOf,
  isSame,
  isWrittenElsewhere,
  attachedPathsOf,
  draftWith,
  type DraftContent,
} from '../../composer/draft-content.ts'
import { createUnsavedContent } from '../../composer/unsaved-content.ts'

type ReplyDraftOptions = { chatId: ChatId; store: Pick<ReturnType<typeof createStore>, 'get' | 'set'>; now?: () => number }

/**
 * Keeps what a reply box holds as a draft of its chat. The draft survives a restart, and appears in every window that shows the chat and
 * has no other text in its box. A message being sent is claimed first, so that no crash can lose or duplicate it.
 */
export function createReplyDraft({ chatId, now = Date.now, store }: ReplyDraftOptions) {
  /** The id of the draft that the box shows, or undefined while the box is empty. */
  let bound: string | undefined
  /** The content that the draft and the box last had in common, or undefined if the box's content couldn't be saved. */
  let agreed: DraftContent | undefined = EMPTY
  let inBox: DraftContent = EMPTY
  /** When the box was emptied. Older drafts don't appear in it by themselves. */
  let emptiedAt = -Infinity
  /** The drafts of messages being sent. If that fails, their text returns to the box. */
  const underWay = new Set<string>()
  /** Drafts whose content is now part of the box's own draft. Each is deleted only once that one is saved. */
  const takenIn = new Set<string>()
  const unsaved = createUnsavedContent(() => flush().catch(captureException), now)
  const folder = createDraftFolder()

  const apply = (ops: readonly DraftOp[]): Promise<void> => store.set(applyDraftOpsAtom, ops)
  const isOther = ({ id }: Draft) => !underWay.has(id) && !takenIn.has(id)
  const unsent = () => store.get(draftsAtom).filter((draft) => draft.chatId === chatId && draft.sendingTo === undefined && isOther(draft))
  /** Without those that are in another computer's box: only the person can move them here. */
  const unsentHere = () => unsent().filter(({ elsewhere }) => !elsewhere)
  const held = () => unsentHere().find(({ id }) => id === bound)
  /** Whether the box shows a file from a draft's own folder, which would be deleted with the draft. */
  const showsFileOf = ({ folder: its }: Draft) => inBox.items.some((item) => isInside(pathOf(item), its))
  /** The draft that the box may overwrite, unless another window has changed it at the same moment. */
  const heldAlone = () => {
    const draft = held()
    return draft && isWrittenElsewhere(draft, agreed) ? undefined : draft
  }
  /** The draft that the box should show. An empty box shows what is being written in another window. */
  const toShow = () => {
    const isFree = bound === undefined && !underWay.size && inBox.prompt.trim() === '' && !inBox.items.length
    return isFree ? newest(unsentHere().filter(({ updatedAt }) => updatedAt > emptiedAt)) : (held() ?? keptApart())
  }
  /** The draft in which the box's words go on, if another computer took over the box's own while they were being written. */
  const keptApart = () =>
    unsent().some(({ id }) => id === bound) ? unsentHere().find(({ words }) => words.trim() && words === agreed?.prompt) : undefined
  const bind = (draft: Draft | undefined): ComposerSnapshot => {
    bound = draft?.id
    if (!draft) emptiedAt = now()
    const content = draft ? contentOf(draft) : EMPTY
    agreed = content
    inBox = content
    return content
  }
  const newDraft = (content: DraftContent): Draft => ({ ...draftWith(content, now()), chatId })

  async function save(content: DraftContent): Promise<void> {
    const draft = heldAlone()
    if (isEmpty(content) && !folder.isReceiving()) {
      bound = undefined
      emptiedAt = now()
      await write(content, draft ? [{ type: 'remove', id: draft.id }] : [])
    } else await (draft ? write(content, [updateOf(draft, content)]) : create(content))
  }
  async function create(content: DraftContent): Promise<string> {
    const draft = newDraft(content)
    bound = draft.id
    await write(content, [{ type: 'create', draft }])
    return draft.id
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
      // A full disk only delays the draft's file: the draft in memory has the content, and will be saved later.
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
  /** Saves pending content at once, and also what couldn't be saved before. */
  async function flush(): Promise<void> {
    const content = unsaved.take() ?? (agreed ? undefined : inBox)
    if (content) await save(content)
  }

  return {
    folder,
    /** The draft that the box shows. */
    held,
    /** Returns what the box shows when it opens. */
    open(): ComposerSnapshot {
      const draft = newest(unsentHere())
      return draft ? bind(draft) : EMPTY
    },
    flush: () => void flush().catch(captureException),
    /** Records the box's content after a change. */
    keep(content: DraftContent): void {
      const draft = held()
      if (draft) folder.tidy(draft, inBox.items, content.items)
      inBox = content
      unsaved.hold(agreed && isSame(content, agreed) ? undefined : content)
    },
    keepFile: (file: LooseFile) => folder.keep(file, { draft: async () => held()?.id ?? create(inBox), shown: () => bound }),
    /**
     * Returns what the box should show after another window has changed the drafts, or undefined if nothing changes or the box has unsaved
     * text of its own.
     */
    follow(): ComposerSnapshot | undefined {
      if (unsaved.isWaiting() || !agreed) return undefined
      const draft = toShow()
      // If there is no draft any more, it was sent or discarded in another window.
      if (!draft) return bound === undefined ? undefined : bind(undefined)
      if (!isSame(contentOf(draft), agreed)) return bind(draft)
      bound = draft.id
      return undefined
    },
    /**
     * The other unsent replies to this chat. Those older than the one on show come first, then the newer ones, so that the person can go
     * through all of them.
     */
    others(): Draft[] {
      const shown = toShow()?.id
      const all = unsent().toReversed()
      const at = all.findIndex(({ id }) => id === shown)
      return [...all.slice(at + 1), ...all.slice(0, Math.max(0, at))].filter((draft) => !isEmpty(contentOf(draft)))
    },

    /**
     * Claims a message before it is sent. Create the message only once `claimed` has resolved: then no restart can send or show it again.
     */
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
    /** Ends a send. If it failed, the box must already have its text back. */
    async settleReplySend({ draftId, ok }: { draftId: string; ok: boolean }): Promise<void> {
      underWay.delete(draftId)
      try {
        if (ok) {
          await apply([{ type: 'sent', id: draftId }])
          return await dropTakenIn()
        }
        const [failed, since] = [store.get(draftsAtom).find(({ id }) => id === draftId), heldAlone()]
        if (!failed) return await flush()
        // Keep a single draft with everything that the box now shows. If that includes files in the failed draft's folder, keep the failed
        // one.
        const [kept, other] = since && !showsFileOf(failed) ? [since, failed] : [failed, since]
        const content = unsaved.take() ?? inBox
        if (other) takenIn.add(other.id)
        bound = kept.id
        await write(content, [{ type: 'release', id: draftId }, updateOf(kept, content)])
        // The message had no text of its own, only a marked place.
        if (isEmpty(content) && bound === kept.id) await save(content)
      } catch (error) {
        captureException(error)
      }
    },
    /** Sets the current reply aside, and returns another one to show in its place. It leaves the box of any other computer. */
    swapInReplyDraft(draftId: string): ComposerSnapshot | undefined {
      void flush().catch(captureException)
      const draft = unsent().find(({ id }) => id === draftId)
      if (draft?.elsewhere) apply([{ type: 'update', id: draftId, at: now(), set: {}, unset: ['elsewhere'] }]).catch(captureException)
      return draft && bind(draft)
    },
  }
}
export type ReplyDraft = ReturnType<typeof createReplyDraft>

const newest = (drafts: readonly Draft[]) =>
  drafts.reduce<Draft | undefined>((one, other) => (one && one.updatedAt > other.updatedAt ? one : other), undefined)

const isEmpty = ({ items, prompt }: DraftContent) => prompt.trim() === '' && !attachedPathsOf(items).length
