import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import { z } from 'zod'
import { nameOf } from '../../../../shared/host-path.ts'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { mayLeavePage } from '../../../common/pages/may-leave.ts'
import { getGuest, pooledGuest } from '../../../common/pages/pool.ts'
import { createEditKeeper, followLeftEdits } from '../../../common/files/live/unsaved-edits.ts'
import { textFiles } from '../../../common/files/live/text-files.ts'
import { usePullOnDiskChange } from '../../../common/files/live/use-pull-on-disk-change.ts'
import { followStream } from '../../../common/base/rpc/follow-stream.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { tellRefused } from '../../documents/set-aside/tell-refused.ts'
import { SaveFailedPill } from '../../documents/viewers/states/editor-notes.tsx'
import { tellMerged } from '../../documents/viewers/states/tell-merged.ts'
import { tellUnsaved } from '../../documents/viewers/states/tell-unsaved.ts'
import { UpdatedNote } from '../../documents/viewers/states/updated-note.tsx'
import { useUpdatedNote } from '../../documents/viewers/states/use-updated-note.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { createEditSession, type EditSession, type UnsavedPage } from './edit-session.ts'
import { createHeldInput } from './hold-input.ts'
import { editEnds, howEditBegan, usePageEdit } from './page-edits.ts'
import { useOutdatedPage } from '../tabs/outdated-page.ts'
import { keepingScroll } from '../tabs/reload-keeping-scroll.ts'
import { acquireTabQueue } from './tab-queues.ts'

const HeldSchema = z.object({ text: z.string(), state: z.unknown() })
/** A key separate from the one for editors of the file's text, which keep unsaved changes in another format. */
const leftName = (path: string) => `page editor: ${path}`

type PageEditSessionProps = { isShown: boolean; path: string; tabId: string; target: BrowserTargetId }

/** Keeps a page open for editing while it is mounted. It only draws notes over the page. */
export function PageEditSession({ isShown, path, tabId, target }: PageEditSessionProps) {
  const { setEditing } = usePageEdit(tabId)
  const { mark, ...note } = useUpdatedNote()
  const [session, setSession] = useState<EditSession>()
  // While the page only follows its file to another place, the session goes on.
  const [shown, setShown] = useState(path)
  const [begun, setBegun] = useState({ path })
  if (shown !== path) {
    setShown(path)
    const place = session?.place()
    if (path !== place?.path && path !== place?.shownAt) setBegun({ path })
  }
  const [hasFailed, setHasFailed] = useState(false)
  const fail = useEffectEvent((reason: string) => {
    setEditing(false)
    toast.error('Couldn’t edit this page', { description: reason })
  })
  const stay = useEffectEvent(() => setEditing(false))
  /** The changes couldn't be saved, so the page stays open for editing. */
  const goOn = useEffectEvent(() => setEditing(true))
  const updated = useEffectEvent(() => mark())
  const [, setOutdated] = useOutdatedPage(target)

  useEffect(() => {
    const { path } = begun
    const { queue, release } = acquireTabQueue(tabId)
    const { pageEditor } = rpcClient
    const inPlace = <Answer,>(load: () => Promise<Answer>): Promise<Answer> => {
      const guest = getGuest(target)
      return guest ? keepingScroll(guest, load) : load()
    }
    const { isByKeyboard, since } = howEditBegan(tabId)
    const edited = { since, until: since }
    const input = createHeldInput(
      () => pooledGuest(target),
      () => void next.passOn(),
    )
    /** The editor would replace what the person entered in the page. */
    async function mayBegin() {
      if (!(await rpcClient.browser.guest.losesEntries.call({ targetId: target }).catch(() => false))) return true
      // The question needs mouse and keyboard.
      input.end()
      isStaying = !(await mayLeavePage(target))
      if (!isStaying) await input.begin()
      return !isStaying
    }
    let isStaying = false
    const next = createEditSession({
      path,
      queue,
      files: textFiles,
      keeper: createEditKeeper(leftName(path)),
      async load(before, place) {
        const load = () => pageEditor.loadEditablePage.call({ targetId: target, since, ...place, ...before })
        await Promise.allSettled([input.begin(), editEnds.get(target)])
        if (!before && !(await mayBegin())) throw new Error('The person stays on the page')
        try {
          // When an editor is loaded again, it restores its own scroll position.
          const { generation } = await (before ? load() : inPlace(load))
          setOutdated(false)
          return generation
        } catch (error) {
          input.end()
          throw error
        }
      },
      takeEarly: () => input.take(),
      hasEarlyWords: () => input.hasWords(),
      onReady: () => input.end(),
      stop(generation) {
        edited.until = Date.now()
        return inPlace(() => pageEditor.stopEditingPage.call({ targetId: target, generation }))
      },
      gone: (shownAt) =>
        new Promise((resolve) => {
          const guest = getGuest(target)
          // A page whose tab is closed may still be saving.
          if (!guest) return
          const look = () => [shownAt, next.place().path].includes(hostPathOfFileUrl(guest.url()) ?? '') || resolve()
          guest.on('did-navigate', look)
          look()
        }),
      tell: (generation, message) => pageEditor.tell.call({ targetId: target, generation, message }),
      hear: (listener, signal) =>
        void followStream({
          subscribe: (until) => pageEditor.events.messages.call({ targetId: target }, { signal: until }),
          take: listener,
          signal,
        }),
      onSaved() {
        setHasFailed(false)
        tellUnsaved(path, 'saved')
      },
      onSaveFailed(detail) {
        setHasFailed(true)
        tellUnsaved(path, 'error', detail)
      },
      onTaken({ isChanged, lost, overlapped, refused }) {
        if (isChanged) updated()
        if (refused !== undefined) tellRefused(path, refused)
        if (overlapped) tellMerged()
        if (lost !== undefined)
          toast('The part you were changing was rewritten elsewhere', {
            duration: Infinity,
            action: { label: 'Copy my text', onClick: () => void navigator.clipboard.writeText(lost) },
          })
      },
      onFailed: (reason) => (isStaying ? stay() : fail(reason)),
    })
    if (isByKeyboard) input.enter()
    void next.begin().then(() => setSession(next))
    const over = new AbortController()
    void followLeftEdits(leftName(path), over.signal, ({ edits, settle }) => {
      const held = HeldSchema.safeParse(edits).data
      if (held) next.takeUp(held).then(settle, () => {}) // The edits will be offered again.
      else settle()
    })
    let wasCrashed = false
    const stopHearing = getGuest(target)?.on('did-change', () => {
      const isCrashed = getGuest(target)?.state()?.isCrashed === true
      if (isCrashed && !wasCrashed) void next.crashed()
      wasCrashed = isCrashed
    })
    return () => {
      over.abort()
      input.stop()
      stopHearing?.()
      const end = next.end().then((left) => {
        release()
        if (left && getGuest(target)) goOn()
        else if (left) void tellLeft(left)
        return edited
      })
      editEnds.set(target, end)
    }
  }, [begun, setOutdated, tabId, target])
  usePullOnDiskChange(path, session, { enabled: isShown })

  const page = isShown ? pooledGuest(target)?.container : undefined
  return page
    ? createPortal(
        <>
          <UpdatedNote {...note} />
          {hasFailed && <SaveFailedPill onRetry={() => void session?.saveAgain().catch(() => {})} />}
        </>,
        page,
      )
    : null
}

/** Tells the person that a page was closed with unsaved changes. If its file is gone, they can have it back with them. */
async function tellLeft({ forget, path, text }: UnsavedPage): Promise<void> {
  const name = nameOf(path)
  const isMissing = await textFiles.isMissing(path).catch(() => false)
  const bringBack = () =>
    textFiles.write({ path, content: text }).then(
      () => {
        forget()
        toast.success(`“${name}” is back`)
      },
      (cause: unknown) => toast.error(`Couldn’t save “${name}”`, { cause, description: reasonOf(cause) }),
    )
  toast.error('Your changes aren’t saved', {
    // Replaces the notice of the last save, which offers to try again.
    id: `unsaved:${path}`,
    description: isMissing ? `“${name}” is no longer there.` : `They’ll be there the next time you edit “${name}”.`,
    ...(isMissing && { duration: Infinity, action: { label: 'Bring it back', onClick: () => void bringBack() } }),
  })
}
