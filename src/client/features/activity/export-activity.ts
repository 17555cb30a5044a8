import { rpcClient } from '../../common/base/rpc/client.ts'
import { reasonOf } from '../../common/base/rpc/reason-of.ts'
import { showInFileManager } from '../../common/files/trail/show-in-folder.ts'
import { toast } from '../../kit/ui/toast/index.ts'

/** The main process asks where to save, and writes all activity there as one table. */
export const exportActivity = (): void =>
  void rpcClient.activity.export.call({ actions: true, requests: true }).then(
    (ended) => {
      if (ended.status === 'canceled') return
      toast('Exported your activity', { action: { label: 'Show', onClick: () => showInFileManager(ended.path) } })
    },
    (cause: unknown) => toast.error('Couldn’t export your activity', { cause, description: reasonOf(cause) || undefined }),
  )
