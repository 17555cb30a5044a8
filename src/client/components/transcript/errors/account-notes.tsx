import { ImageSignInNote } from './image-sign-in-note.tsx'
import { PlanAccountNote, type PlanAccountNoteProps } from './plan-account-note.tsx'

/** Over the reply box: what an account stands in the way of, or would bring. */
export const AccountNotes = (props: PlanAccountNoteProps) => (
  <>
    <ImageSignInNote isAgentRunning={props.isAgentRunning} messages={props.messages} />
    <PlanAccountNote {...props} />
  </>
)
