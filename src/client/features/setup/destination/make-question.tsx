/*
 * Asks, for a chosen folder that already has other files, whether Tesselwick gets a new folder
 * inside it or uses the folder itself. Both answers go back to the caller through callbacks, and
 * nothing is created here. The folder's name is worked out from the home folder and the computer's
 * volumes. A button beside the folder opens it through an RPC call, with a toast if that fails.
 */
import { FolderOpen } from 'lucide-react'
import { AlertDialogBody } from '../../../kit/ui/alert-dialog.tsx'
import { ConfirmQuestion } from '../../../kit/ui/confirm-dialog.tsx'
import type { Destination } from '../folder-flow.ts'
import { DestinationRow } from './destination-row.tsx'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { useComputerVolumes } from '../../../common/files/trail/use-computer-volumes.ts'
import { folderName } from './destination-words.ts'

type MakeQuestionProps = {
  /** The chosen folder, which contains other files. */
  itself: Destination
  onMake: () => void
  /**
   * Runs from the cancel button, so declining the new folder means going on with the chosen one,
   * not backing out.
   */
  onUseItself: () => void
}

/** Asks whether to create a Tesselwick folder within the chosen one. Must be inside an alert dialog. */
export function MakeQuestion({ itself, onMake, onUseItself }: MakeQuestionProps) {
  // Quotation marks are already part of the name: a folder reads “Choir”, a disk reads Backup
  // disk. The texts below therefore add none of their own.
  const name = useFolderName(itself.path)
  return (
    <ConfirmQuestion
      action="Make folder"
      cancel={{ children: 'Don’t make one', onClick: onUseItself }}
      description={`${name} has other files in it. A folder of its own keeps Tesselwick’s files apart from yours.`}
      harmless="action"
      onConfirm={onMake}
      title={`Make a folder for Tesselwick in ${name}?`}
      variant="brand"
    >
      <AlertDialogBody>
        <div className="rounded-xl border border-border p-3">
          <DestinationRow destination={itself} end={<ShowButton path={itself.path} />} path={itself.path} withContents={false} />
        </div>
        <p className="mt-3 text-sm text-pretty text-muted-foreground">Without one, agents can change everything in {name}.</p>
      </AlertDialogBody>
    </ConfirmQuestion>
  )
}

/** Shows a folder in the system's file manager. */
const ShowButton = ({ path }: { path: string }) => (
  <Button
    onClick={() =>
      void rpcClient.utils.openFolder
        .call({ folderPath: path })
        .catch((cause: unknown) => toast.error('Couldn’t show this folder', { cause, description: reasonOf(cause) || undefined }))
    }
    size="xs"
    type="button"
    variant="outline"
  >
    <FolderOpen size={14} />
    Show
  </Button>
)

/** A folder's name as it is written in a sentence. */
export const useFolderName = (path: string): string => folderName(path, { home: api?.homeDir, volumes: useComputerVolumes() })
