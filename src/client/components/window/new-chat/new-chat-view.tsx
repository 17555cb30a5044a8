/*
 * Draws where a new chat is written in a strip tab and keeps three things in step: the composer
 * with the words, the box that stores them as a draft, and the tab's address that names that
 * draft. Changes in the composer go to the box, which binds a draft and replaces the address. A
 * change of the address or of the drafts comes back through the box's `follow`, and what that
 * answers is swapped into the composer. On submit the box is asked for the draft to send, and the
 * promise of its id goes to `start`.
 */
import { useRouter } from '@tanstack/react-router'
import { useAtomValue, useStore } from 'jotai'
import { useContext, useEffect, useMemo, useRef, useState } from 'react'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { draftHref, INBOX_HREF } from '../../../../shared/screen-routes.ts'
import { draftsAtom } from '../../../atoms/drafts.ts'
import { useLiveUser } from '../../../hooks/use-live-user.ts'
import { FirstProvider } from '../../add-provider/first-provider.tsx'
import { FileDropRegion } from '../../composer/drop-region.tsx'
import { PromptInput, type PromptInputHandle } from '../../composer/prompt-input.tsx'
import { useFolderItems } from '../../composer/use-folder-items.ts'
import { ModelTrouble } from '../../model-picker/notice/model-notice-row.tsx'
import { keepDefaultModel, ModelPicker, useDefaultModelURI, type ModelPickerHandle } from '../../model-picker/model-picker.tsx'
import { ChatScreenServicesContext } from '../../transcript/chat-screen/index.ts'
import { MarkedPills } from '../asks/marked-asks.tsx'
import { useComposerAsks } from '../asks/staged-asks.ts'
import { useNow } from '../use-now.ts'
import { DraftProject, NewChatHead } from '../projects/late-projects.ts'
import { newChatBoxesAtom } from './boxes.ts'
import { greetingAt } from './greeting.ts'
import { createNewChatBox, isForNewChat } from './new-chat-box.ts'
import { useStartChat } from './start-chat.ts'
import { UnsentDrafts } from './unsent-drafts.tsx'

type NewChatViewProps = {
  /** The strip tab. */
  tabId: string
  /** The draft that the tab's address names. */
  draftId?: string
  /**
   * Only becomes the composer's `autoFocus`; the rest of the view draws the same either way.
   */
  isUp: boolean
}

/** Where a new chat is written. */
export const NewChatView = (props: NewChatViewProps) => (
  <FileDropRegion className="h-full min-h-0">
    <div className="flex h-full flex-col overflow-y-auto" data-slot="new-chat">
      {/* A little above the middle, where there is room. */}
      <div className="my-auto py-6">
        <FirstProvider>
          <NewChat key={props.tabId} {...props} />
        </FirstProvider>
      </div>
      <div className="max-h-[12vh] flex-auto" />
    </div>
  </FileDropRegion>
)

function NewChat({ draftId, isUp, tabId }: NewChatViewProps) {
  const { data: user } = useLiveUser()
  const now = useNow()
  const { menu } = useContext(ChatScreenServicesContext)
  const composer = useRef<PromptInputHandle>(null)
  const picker = useRef<ModelPickerHandle>(null)
  const { box, opened } = useNewChatBox(tabId, draftId)
  const drafts = useAtomValue(draftsAtom)
  // Runs after the box's own writes too, since they change `drafts`. `follow` then answers
  // undefined, so the composer isn't swapped under somebody who is typing.
  useEffect(() => {
    const shown = box.follow(draftId)
    if (shown) composer.current?.swapIn(shown)
  }, [box, draftId, drafts])

  const usual = useDefaultModelURI()
  const [chosen, setChosen] = useState<AIGatewayModelURI>()
  // A pick made here wins over the default for as long as this view is mounted, so the choice
  // shows without waiting for it to be kept.
  const modelURI = chosen ?? usual
  const choose = (uri: AIGatewayModelURI) => {
    setChosen(uri)
    void keepDefaultModel(uri)
  }
  const { isStarting, start } = useStartChat()
  // What the box writes into, which can be ahead of `draftId`: a new draft is bound before the
  // address names it. Null or undefined means that there is no draft yet.
  const { draftId: boundTo, projectId: picked } = useAtomValue(newChatBoxesAtom)[tabId] ?? {}
  const draft = drafts.find(({ id }) => id === boundTo)
  // Undefined also for a draft that belongs to a chat or is on its way into one, though `boundTo`
  // may still name it.
  const newDraft = draft && isForNewChat(draft) ? draft : undefined
  const hasAsks = useComposerAsks({ kind: 'draft', draftId: boundTo ?? '' }).length > 0
  useFolderItems({ draft: newDraft, input: composer, staging: box.folder })

  const greeting = (
    <h1 className="mx-auto w-[min(var(--transcript-column),100%-50px)] pb-4 text-xl font-semibold tracking-[-0.012em] text-balance select-none">
      {greetingAt(now, user?.name)}
    </h1>
  )
  // Once there is a draft, it alone decides: a project that is merely 'suggested' gives no head,
  // even if one was picked in the tab. Before the first words the pick decides, and the draft made
  // from them carries it as 'chosen', so the head stays.
  const goesIntoProject = newDraft ? newDraft.projectId !== undefined && newDraft.projectSource !== 'suggested' : picked !== undefined

  return (
    <>
      {goesIntoProject ? (
        <NewChatHead draft={newDraft} tabId={tabId}>
          {greeting}
        </NewChatHead>
      ) : (
        greeting
      )}
      <PromptInput
        {...menu}
        above={
          <>
            {boundTo && <MarkedPills draftId={boundTo} />}
            <ModelTrouble chooseModel={() => picker.current?.open()} modelURI={modelURI} onChoose={choose} />
          </>
        }
        autoFocus={isUp}
        chooseModel={() => picker.current?.open()}
        defaultContent={opened}
        hasMore={hasAsks}
        isKeyboardHome
        isLoading={isStarting}
        label="New chat"
        modelPicker={<ModelPicker modelURI={modelURI} onChoose={choose} ref={picker} />}
        modelURI={modelURI}
        onChange={box.keep}
        onLooseFile={box.keepFile}
        onSubmit={(sending) => void start(box.draftToSend(composer.current?.snapshot() ?? { prompt: sending.prompt, items: [] }), sending)}
        placeholder="What do you need?"
        ref={composer}
        size="new"
      />
      <DraftProject draft={newDraft} tabId={tabId} />
      <UnsentDrafts except={boundTo ?? undefined} />
    </>
  )
}

/** The box of one tab, with what it opens on. */
function useNewChatBox(tabId: string, draftId: string | undefined) {
  const store = useStore()
  const { history } = useRouter()
  // The box keeps what it holds and last agreed on in its closure, so it must outlive renders;
  // another one would start empty. The address is replaced, not pushed, so that the first words
  // add no step to the tab's history.
  const box = useMemo(
    () => createNewChatBox({ store, tabId, replaceAddress: (id) => history.replace(id === null ? INBOX_HREF : draftHref(id)) }),
    [history, store, tabId],
  )
  // Opens once, during the first render, so that the composer mounts with its content. It also
  // notes the address, so the first `follow` sees no move. Later values of `draftId` go through
  // `follow` alone.
  const [opened] = useState(() => box.open(draftId))
  // Writes what still waits when the page is hidden or the view unmounts. `leave` doesn't touch
  // the address, which by then may be that of another screen.
  useEffect(() => {
    addEventListener('pagehide', box.leave)
    return () => {
      removeEventListener('pagehide', box.leave)
      box.leave()
    }
  }, [box])
  return { box, opened }
}
