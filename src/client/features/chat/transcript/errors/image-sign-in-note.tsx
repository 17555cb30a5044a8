import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { openLogin } from '../../../../common/modals/login-modal.ts'
import { usePlatform } from '../../../../common/providers/use-platform.ts'
import { useLiveUser } from '../../../../common/base/use-live-user.ts'
import { ReplyNote, ReplyNoteButton } from '../composer-dock/index.ts'
import { isImageWaiting } from './image-waiting.ts'

type ImageSignInNoteProps = { isAgentRunning: boolean; messages: readonly TranscriptMessage[] }

/** Offers the free account after no connected provider could make an image. Once the person has signed in, the agent makes the image. */
export function ImageSignInNote({ isAgentRunning, messages }: ImageSignInNoteProps) {
  const { hasAccounts } = usePlatform()
  const { data: user } = useLiveUser()
  if (!hasAccounts || user?.id || isAgentRunning || !isImageWaiting(messages)) return null
  return (
    <ReplyNote
      action={<ReplyNoteButton onClick={() => openLogin({ tesselwickOnly: true })}>Log in to Tesselwick</ReplyNoteButton>}
      data-slot="image-sign-in-note"
    >
      A free Tesselwick account makes images in any chat
    </ReplyNote>
  )
}
