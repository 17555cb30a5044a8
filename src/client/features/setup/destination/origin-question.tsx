import { ConfirmQuestion } from '../../../kit/ui/confirm-dialog.tsx'

type OriginQuestionProps = { name: string; onAnswer: (isMoved: boolean) => void }

/**
 * Asks whether a folder is the known workspace with its id, or a copy of it. Must be inside an alert dialog. Closing that answers nothing.
 */
export const OriginQuestion = ({ name, onAnswer }: OriginQuestionProps) => (
  <ConfirmQuestion
    action="I moved it"
    cancel={{ children: 'It’s a copy', onClick: () => onAnswer(false) }}
    description="If you moved it, your accounts stay signed in. If it’s a copy, like a backup, you sign in again, and the original stays as it is."
    onConfirm={() => onAnswer(true)}
    title={`Was “${name}” moved here, or is this a copy?`}
  />
)
