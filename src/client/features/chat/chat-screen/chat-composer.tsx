import { useAtomValue, useStore } from 'jotai'
import { useContext, useEffect, useReducer, useState, useSyncExternalStore, type ReactNode, type RefObject } from 'react'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { draftsAtom } from '../../../common/base/drafts.ts'
import { createComposerBox, type ComposerBox } from '../composer/composer-box.ts'
import { attachedPathsOf } from '../composer/draft-content.ts'
import type { ReadingKey } from '../composer/reading-keys.ts'
import { PromptInput, type PromptInputHandle } from '../composer/prompt-input.tsx'
import { itemOf, useFolderItems } from '../composer/use-folder-items.ts'
import { useIsFloating } from '../../../common/tabs/floating.ts'
import { isKeyboardInList } from '../../../kit/keyboard-focus/keyboard-hold.ts'
import { ReplyNote, ReplyNoteButton } from '../transcript/composer-dock/index.ts'
import type { ConversationSends } from '../../../common/chats/contexts.ts'
import { createReplyDraft, type ReplyDraft } from '../transcript/sending/reply-draft.ts'
import { ChatScreenServicesContext } from './chat-screen-services.ts'

/** What the person is writing in a chat, and its draft. Both outlive the composer, which isn't shown while the chat is archived. */
export function useReplyDraft(chatId: ChatId): { box: ComposerBox; draft: ReplyDraft; isEmpty: boolean } {
  const store = useStore()
  const [{ box, draft }] = useState(() => {
    const made = createReplyDraft({ chatId, store })
    const written = createComposerBox(made.open())
    written.tie({ onChange: (content) => made.keep(content) })
    return { box: written, draft: made }
  })
  const isEmpty = useSyncExternalStore(box.subscribe, () => !box.shown().hasWords && !box.shown().items.length)
  useEffect(() => {
    addEventListener('pagehide', draft.flush)
    return () => {
      removeEventListener('pagehide', draft.flush)
      draft.flush()
    }
  }, [draft])
  return { box, draft, isEmpty }
}

type ChatComposerProps = {
  /** Whether the reply can be sent right now. If it can't, a note above the box says why. */
  canAnswer?: () => boolean
  chatId: ChatId
  composer: RefObject<PromptInputHandle | null>
  isUp: boolean
  /** A note above the box about a problem with the model. */
  modelNotice?: ReactNode
  modelPicker: ReactNode
  modelURI: AIGatewayModelURI | undefined
  chooseModel?: () => void
  onReadingKey: (key: ReadingKey) => void
  onStop?: () => void
  onSubmit: ConversationSends['onSubmit']
  reply: ReturnType<typeof useReplyDraft>
}

/** The box in which the person replies. It saves the reply as the chat's draft. */
export function ChatComposer(props: ChatComposerProps) {
  const { chatId, composer, isUp, reply } = props
  const { BesideReply, hasMarkedAsks, MarkedComments, menu } = useContext(ChatScreenServicesContext)
  const { box, draft } = reply
  const isFloating = useIsFloating()
  const drafts = useAtomValue(draftsAtom)
  useEffect(() => {
    const shown = draft.follow()
    if (shown) composer.current?.swapIn(shown)
  }, [composer, draft, drafts])
  useFolderItems({ draft: draft.held(), input: composer, staging: draft.folder })
  // The box can switch to another draft without a change to any draft, so that switch has to redraw it.
  const [, drawAgain] = useReducer((count: number) => count + 1, 0)
  const unsent = draft.others()
  // One from here and one from elsewhere are enough, because each makes room for the next.
  const others = [unsent.find(({ elsewhere }) => !elsewhere), unsent.find(({ elsewhere }) => elsewhere)].flatMap((other) => other ?? [])
  const attached = attachedPathsOf(useSyncExternalStore(box.subscribe, box.shown).items)

  return (
    <PromptInput
      {...menu}
      above={
        <>
          {MarkedComments && <MarkedComments chatId={chatId} />}
          {others.map((other) => (
            <OtherReply
              computer={other.elsewhere?.computer}
              key={other.id}
              onBringBack={() => {
                const shown = draft.swapInReplyDraft(other.id)
                if (!shown) return
                drawAgain()
                composer.current?.swapIn(shown)
                composer.current?.focus()
                composer.current?.moveCaretToEnd()
              }}
              words={other.words}
            />
          ))}
          {props.modelNotice}
        </>
      }
      // If the person is moving through the chat list by keyboard, leave the focus there. A small window gets it from whoever opens it.
      autoFocus={isUp && !isFloating && !isKeyboardInList()}
      box={box}
      chooseModel={props.chooseModel}
      context={
        BesideReply && (
          <BesideReply
            attached={attached}
            chatId={chatId}
            onAttach={(paths) => composer.current?.mergeItems({ added: paths.map(itemOf), gone: [] })}
          />
        )
      }
      hasMore={hasMarkedAsks?.(chatId)}
      isKeyboardHome
      label="Reply"
      maxHeight="calc(var(--conversation-height, 600px) * 0.4)"
      modelPicker={props.modelPicker}
      modelURI={props.modelURI}
      onLooseFile={draft.keepFile}
      onReadingKey={props.onReadingKey}
      onStop={props.onStop}
      onSubmit={props.onSubmit}
      placeholder="Reply"
      ref={composer}
      validateSubmission={props.canAnswer}
    />
  )
}

/** Offers another unfinished reply to this chat: one put aside, written in another window or on another computer, or left unsent when the chat was closed. */
const OtherReply = ({ computer, onBringBack, words }: { computer: string | undefined; onBringBack: () => void; words: string }) => (
  // Hidden during dictation, which belongs to the reply in the box.
  <ReplyNote
    action={<ReplyNoteButton onClick={onBringBack}>Bring it back</ReplyNoteButton>}
    className="in-data-dictating:hidden"
    data-slot="other-reply"
  >
    {computer === undefined ? 'Another reply' : `Not sent yet on ${computer}`}: {words.trim() || 'a message with files'}
  </ReplyNote>
)
