import { useSetAtom } from 'jotai'
import { Maximize2, Minus, PenLine } from 'lucide-react'
import { useMemo } from 'react'
import { flushSync } from 'react-dom'
import type { Draft } from '../../../shared/drafts.ts'
import { draftHref } from '../../../shared/screen-routes.ts'
import { draftGroupOf } from '../../../shared/tab-groups.ts'
import { FileDropRegion } from '../../features/chat/composer/drop-region.tsx'
import { titleOfDraft } from '../../features/chat/drafts/draft-title.ts'
import { useDrafts } from '../../features/chat/drafts/use-drafts.ts'
import { FootBar } from '../frame/foot-bar.tsx'
import { DraftBox } from '../../features/chat/new-chat/draft-box.tsx'
import type { DraftPlace } from '../../features/chat/new-chat/draft-place.ts'
import { becomeChat, becomeDraft, composeAtom, minimize } from '../../common/tabs/compose-state.ts'
import { keepWriting } from './keep-writing.ts'
import { isDictatingIn } from './unsent-words.ts'
import { SmallWindow, WindowButton, type SmallWindowPosition } from './small-window.tsx'

/** A new chat in a small window above the window's screens. */
export function ComposeWindow({ draft, standing }: { draft: Draft; standing: SmallWindowPosition }) {
  const setEntries = useSetAtom(composeAtom)
  const { bringBack, putAway } = useDrafts()
  const { id } = draft
  const group = draftGroupOf(id)
  const place = useMemo(
    (): DraftPlace => ({
      // The window keeps its draft, even if that is empty.
      follow() {},
      open: (chatId, draftId) => keepWriting(draftGroupOf(draftId), chatId, () => setEntries((now) => becomeChat(now, draftId, chatId))),
      giveBack: (chatId, draftId) =>
        keepWriting(chatId, draftGroupOf(draftId), () => setEntries((now) => becomeDraft(now, chatId, draftId))),
    }),
    [setEntries],
  )
  return (
    <SmallWindow
      buttons={
        <>
          <WindowButton icon={Minus} label="Put down" onClick={() => setEntries((entries) => minimize(entries, group))} />
          {/* Removes the composer at once, which saves its latest text. */}
          <WindowButton icon={Maximize2} label="Bring back" onClick={() => flushSync(() => bringBack(group, draftHref(id)))} />
        </>
      }
      group={group}
      onClose={(window) => putAway(id, { isDictating: isDictatingIn(window) })}
      standing={standing}
      title={titleOfDraft(draft) ?? 'New chat'}
    >
      <FileDropRegion className="flex min-h-0 flex-1 flex-col overflow-y-auto py-3">
        <div className="mt-auto">
          <DraftBox draftId={id} isUp place={place} tabId={`compose:${id}`} />
        </div>
      </FileDropRegion>
    </SmallWindow>
  )
}

type ComposeBarProps = { draft: Draft; onClose: () => void; onOpen: () => void; right: number }

/** A minimised draft, as a bar at the bottom of the window. */
export const ComposeBar = ({ draft, onClose, onOpen, right }: ComposeBarProps) => (
  <FootBar
    closeLabel="Close draft"
    icon={<PenLine className="shrink-0" size={14} />}
    label={titleOfDraft(draft) ?? 'New chat'}
    onClose={onClose}
    onOpen={onOpen}
    placement={{ right }}
  />
)
