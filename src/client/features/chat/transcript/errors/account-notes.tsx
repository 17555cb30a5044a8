import { ImageSignInNote } from './image-sign-in-note.tsx'
import { PlanAccountNote, type PlanAccountNoteProps } from './plan-account-note.tsx'

/** Notes above the reply box about accounts: one that blocks the chat, or one that would add something. */
export const AccountNotes = (props: PlanAccountNoteProps) => (
  <>
    <ImageSignInNote isAgentRunning={props.isAgentRunning} messages={props.messages} />
    <PlanAccountNote {...props} />
  </>
)
