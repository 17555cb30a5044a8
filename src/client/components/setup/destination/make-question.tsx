/*
 * Asks whether to make a separate folder inside the picked one or to use the picked one as it is.
 * It draws only the inside of an alert dialog, so the caller supplies the dialog around it. The
 * folder's name is worked out from its path for the words, and both answers go back through
 * callbacks; nothing is created here.
 */
import {
  AlertDialogAction,
  AlertDialogBody,
  AlertDialogCancel,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../ui/alert-dialog.tsx'
import type { Destination } from '../folder-flow.ts'
import { DestinationRow } from './destination-row.tsx'
import { ShowButton } from './show-button.tsx'
import { useFolderName } from './use-folder-name.ts'

type MakeQuestionProps = {
  /** The picked folder, which holds other files. */
  itself: Destination
  /**
   * Neither answer abandons the flow: the action button calls this, and the cancel button calls
   * `onUseItself`, which goes on with the picked folder.
   */
  onMake: () => void
  onUseItself: () => void
}

/** Inside an alert dialog: whether Tesselwick gets a folder of its own in the picked one. */
export function MakeQuestion({ itself, onMake, onUseItself }: MakeQuestionProps) {
  const name = useFolderName(itself.path)
  return (
    <>
      <AlertDialogHeader>
        <AlertDialogTitle>Make a folder for Tesselwick in {name}?</AlertDialogTitle>
        <AlertDialogDescription>
          {name} has other files in it. A folder of its own keeps Tesselwick’s files apart from yours.
        </AlertDialogDescription>
      </AlertDialogHeader>
      <AlertDialogBody>
        <div className="rounded-xl border border-border p-3">
          <DestinationRow destination={itself} end={<ShowButton path={itself.path} />} path={itself.path} withContents={false} />
        </div>
      </AlertDialogBody>
      <AlertDialogFooter>
        <AlertDialogCancel onClick={onUseItself}>Don’t make one</AlertDialogCancel>
        <AlertDialogAction onClick={onMake} variant="brand">
          Make folder
        </AlertDialogAction>
      </AlertDialogFooter>
    </>
  )
}
