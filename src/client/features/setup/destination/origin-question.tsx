import {
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../../kit/ui/alert-dialog.tsx'

type OriginQuestionProps = { name: string; onAnswer: (isMoved: boolean) => void }

/**
 * Asks whether a folder is the known workspace with its id, or a copy of it. Must be inside an alert dialog. Closing that answers nothing.
 */
export const OriginQuestion = ({ name, onAnswer }: OriginQuestionProps) => (
  <>
    <AlertDialogHeader>
      <AlertDialogTitle>Was “{name}” moved here, or is this a copy?</AlertDialogTitle>
      <AlertDialogDescription>
        If you moved it, your accounts stay signed in. If it’s a copy, like a backup, you sign in again, and the original stays as it is.
      </AlertDialogDescription>
    </AlertDialogHeader>
    <AlertDialogFooter>
      <AlertDialogCancel onClick={() => onAnswer(false)}>It’s a copy</AlertDialogCancel>
      <AlertDialogAction onClick={() => onAnswer(true)}>I moved it</AlertDialogAction>
    </AlertDialogFooter>
  </>
)
