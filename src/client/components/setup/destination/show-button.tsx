import { FolderOpen } from 'lucide-react'
import { rpcClient } from '../../../rpc/client.ts'
import { reasonOf } from '../../../rpc/reason-of.ts'
import { Button } from '../../ui/button.tsx'
import { toast } from '../../ui/toast/index.ts'

/** Shows a folder in the system's file manager. */
export const ShowButton = ({ path }: { path: string }) => (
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
