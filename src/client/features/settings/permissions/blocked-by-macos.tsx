import { TriangleAlert } from 'lucide-react'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

type Pane = Parameters<typeof rpcClient.features.openPrivacySettings.call>[0]['pane']

/** Shown below a folder that the person has opened to the agent, while macOS doesn't let the app into it. */
export const BlockedByMacos = ({ pane }: { pane: Pane }) => (
  <p className="flex items-center gap-1.5 text-xs text-warning-ink">
    <TriangleAlert className="shrink-0" size={12} />
    Your Mac is blocking this.
    <button
      className="font-medium underline underline-offset-2"
      onClick={() =>
        void rpcClient.features.openPrivacySettings
          .call({ pane })
          .catch((cause: unknown) => toast.error('Couldn’t open System Settings', { cause }))
      }
      type="button"
    >
      Open System Settings
    </button>
  </p>
)
