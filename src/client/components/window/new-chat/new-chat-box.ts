import type { createStore } from 'jotai'
import { ulid } from 'ulid'
import type { Draft, DraftOp } from '../../../../shared/drafts.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { applyDraftOpsAtom, draftsAtom } from '../../../atoms/drafts.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { isSameItem, pathOf, type AttachedItem } from '../../composer/attachments/attached-item.ts'
import { createDraftFolder, type LooseFile } from '../../composer/attachments/draft-folder.ts'
import { EMPTY, type ComposerSnapshot } from '../../composer/composer-box.ts'
import { contentOf, fieldsOf, isSame, isWrittenElsewhere, pathsOf, type DraftContent } from '../../composer/draft-content.ts'
import { createUnsavedContent } from '../../composer/unsaved-content.ts'
import { isInTabOf } from '../draft-context/context-item.ts'
import { holdsMore } from '../drafts/holds-something.ts'
import { tabsIn } from '../tab-model/group-model.ts'
import { windowTabsAtom } from '../use-window-tabs/window-tabs-atom.ts'
import { bindBox, draftSnapshotsAtom, newChatBoxesAtom } from './boxes.ts'

type NewChatBoxOptions = {
  store: Pick<ReturnType<typeof createStore>, 'get' | 'set'>
  tabId: string
  /** Takes the tab to the address of a draft, or of a new chat without one, in the place of where it stands. */
  replaceAddress: (draftId: string | null) => void
  /** Its draft stays also when nothing is left in it. */
  keepsEmpty?: boolean
  now?: () => number
}

/**
 * What is written for a new chat, kept as a draft from its first words on. The tab's address names the draft, so that going back and
 * forth, or starting the app anew, leads to the words again.
 */
export function createNewChatBox({ keepsEmpty = false, now = Date.now, replaceAddress, store, tabId }: NewChatBoxOptions) {
  /** The draft that the address named when it was last looked at. */
  let addressed: string | null | undefined
  /** What the draft and the box last agreed on; nothing when the box's words could not be written. */
  let agreed: DraftContent | undefined = EMPTY
  /** What the box holds now. */
  let inBox: DraftContent = EMPTY
  /** The draft that the words of a box which is gone went to. */
  let left: { in: string | undefined } | undefined
  const unsaved = createUnsavedContent(flush, now)
  const folder = createDraftFolder()

  const apply = (...ops: DraftOp[]): Promise<void> => store.set(applyDraftOpsAtom, ops)
  const bound = () => store.get(newChatBoxesAtom)[tabId]?.draftId ?? null
  const bind = (draftId: string | null) => bindBox(store, tabId, draftId)
  const isInTab = (id: string) => isInTabOf(tabsIn(store.get(windowTabsAtom), draftGroupOf(id)))
  /** What the box shows of a draft. */
  const shownOf = (draft: Draft) => contentOf(draft, isInTab(draft.id))
  const draftOf = (id: string | null | undefined) => store.get(draftsAtom).find((draft) => draft.id === id && isForNewChat(draft))

  /** The draft that the box may write over: not one in which another window has written in the same moment. */
  const heldAlone = () => {
    const draft = draftOf(bound())
    return draft && isWrittenElsewhere(draft, agreed) ? undefined : draft
  }

  /** The attachments of a draft, with what this window knows more of them, and those that lie nowhere but here. */
  function itemsOf({ items }: DraftContent, { id }: Draft): AttachedItem[] {
    const held = store.get(draftSnapshotsAtom)[id]?.items ?? []
    const known = items.map((item) => held.find((each) => isSameItem(each, item)) ?? item)
    return [...known, ...held.filter((item) => pathOf(item) === undefined)]
  }

  function show(draft: Draft | undefined): ComposerSnapshot {
    bind(draft?.id ?? null)
    const content = draft && shownOf(draft)
    const shown = content ? { ...content, items: itemsOf(content, draft) } : EMPTY
    agreed = shown
    inBox = shown
    return shown
  }

  function newDraft({ items, prompt }: DraftContent): Draft {
    const { projectId } = store.get(newChatBoxesAtom)[tabId] ?? {}
    const attached = pathsOf(items)
    return {
      id: ulid(),
      createdAt: now(),
      updatedAt: now(),
      words: prompt,
      ...(attached.length > 0 && { attached }),
      ...(projectId !== undefined && { projectId, projectSource: 'chosen' }),
    }
  }

  /** Made, bound and named by the address in one step: at no moment does the box look like another draft's. */
  async function create(content: DraftContent): Promise<string> {
    const made = newDraft(content)
    agreed = content
    bind(made.id)
    const written = apply({ type: 'create', draft: made })
    replaceAddress(made.id)
    await written
    return made.id
  }
  /** What stands beside the box goes with its draft, even a tab in which nothing is open yet. */
  const isNeeded = (draft: Draft) =>
    keepsEmpty || holdsMore(store, draft) || tabsIn(store.get(windowTabsAtom), draftGroupOf(draft.id)).length > 0
  async function save(content: DraftContent): Promise<void> {
    const draft = heldAlone()
    agreed = content
    try {
      if (!isEmpty(content) || (draft && isNeeded(draft))) await (draft ? update(draft, content) : create(content))
      else {
        bind(null)
        replaceAddress(null)
        if (draft) await apply({ type: 'remove', id: draft.id })
      }
    } catch (error) {
      if (agreed === content) agreed = undefined
      throw error
    }
  }
  const update = (draft: Draft, content: DraftContent) =>
    apply({ type: 'update', id: draft.id, at: now(), set: fieldsOf(draft, content, isInTab(draft.id)) })

  async function flush(): Promise<void> {
    const content = unsaved.take()
    if (content) await save(content).catch(captureException)
  }
  /** Writes what waits to be written while the tab goes elsewhere, and leaves its address alone. */
  function leave(): string | undefined {
    const content = unsaved.take() ?? (agreed ? undefined : inBox)
    const draft = heldAlone()
    return !content || (!draft && isEmpty(content)) ? draft?.id : putAside(content, draft)
  }
  function putAside(content: DraftContent, held: Draft | undefined): string {
    const draft = held ?? newDraft(content)
    const written = held ? update(held, content) : apply({ type: 'create', draft })
    written.catch(captureException)
    return draft.id
  }
  /** The tab is elsewhere by now, and may have another box: what comes late goes into the draft alone. */
  function keepLate(content: DraftContent, draft: Draft | undefined): string {
    const isFree = draft && !isWrittenElsewhere(draft, inBox)
    inBox = content
    return putAside(content, isFree ? draft : undefined)
  }

  return {
    folder,
    leave: () => void leave(),
    /** The box goes. Words that were being dictated, and files that were being read, still come into its draft. */
    close: () => void (left = { in: leave() }),
    /** What the box opens with. */
    open(addressedNow: string | undefined): ComposerSnapshot {
      addressed = addressedNow ?? null
      return show(draftOf(addressedNow))
    },
    /** Leaves what is written to its draft, also where the address does not name that yet, and shows an empty box. */
    beginAnother(): ComposerSnapshot {
      leave()
      addressed = null
      return show(undefined)
    },
    /** Takes in what the box holds after a change. */
    keep: (content: DraftContent): void => {
      if (left) {
        // Emptied after that, it was sent.
        if (!isEmpty(content)) left = { in: keepLate(content, draftOf(left.in)) }
        return
      }
      const id = bound()
      if (id !== null) store.set(draftSnapshotsAtom, (held) => ({ ...held, [id]: { items: content.items, prompt: content.prompt } }))
      const draft = draftOf(id)
      if (draft) folder.tidy(draft, inBox.items, content.items)
      inBox = content
      const isKept = agreed && isSame(content, agreed) && content.items.length === agreed.items.length
      unsaved.hold(isKept ? undefined : content)
    },
    /** Puts pasted bytes into the draft's folder and answers where they lie; nothing when they are not the draft's by then. */
    keepFile: async (file: LooseFile): Promise<string | undefined> => {
      try {
        const id = draftOf(bound())?.id ?? (await create(inBox))
        const path = await folder.put(id, file)
        return bound() === id ? path : undefined
      } catch (error) {
        captureException(error)
        return undefined
      }
    },
    /** What the box is to show now that the address or the drafts have changed; nothing where it shows that already. */
    follow(addressedNow: string | undefined): ComposerSnapshot | undefined {
      const hasMoved = (addressedNow ?? null) !== addressed
      addressed = addressedNow ?? null
      const named = draftOf(addressed)
      if (hasMoved && addressed !== bound()) {
        leave()
        return show(named)
      }
      // Words that are being written never give way, and the address may be a moment behind them.
      if (unsaved.isWaiting() || !agreed) return undefined
      const held = draftOf(bound())
      if (held) return isSame(shownOf(held), agreed) ? undefined : show(held)
      // It came from its file after the window was there, or it was sent or discarded elsewhere.
      return named || bound() !== null ? show(named) : undefined
    },
    /** The draft of what is being sent, on disk. */
    async draftToSend(content: DraftContent): Promise<string> {
      unsaved.take()
      agreed = content
      await folder.whenTidy()
      const draft = draftOf(bound())
      if (!draft) await create(content)
      // Should the send fail, it comes back whole. That it could not be written is no reason to keep it from going.
      else if (!isSame(shownOf(draft), content)) await update(draft, content).catch(captureException)
      const id = bound() ?? ''
      store.set(draftSnapshotsAtom, (held) => ({ ...held, [id]: { items: content.items, prompt: content.prompt } }))
      return id
    },
  }
}

/** Whether a draft starts a chat and is not on its way into one. */
export const isForNewChat = ({ chatId, sendingTo }: Draft): boolean => chatId === undefined && sendingTo === undefined

const isEmpty = ({ items, prompt }: DraftContent) => prompt.trim() === '' && !items.length
