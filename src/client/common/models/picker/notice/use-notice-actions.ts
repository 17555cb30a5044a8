import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { openLogin } from '../../../modals/login-modal.ts'
import { useSignInAgain } from '../../../providers/use-sign-in-again.ts'
import type { ModelNotice, ModelNoticeAction } from '../../notice/model-notice.ts'
import { rpcClient } from '../../../base/rpc/client.ts'
import { reasonOf } from '../../../base/rpc/reason-of.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { useCatalog } from '../use-catalog.ts'

type Given = { chooseModel?: (() => void) | undefined; onChoose: (modelURI: AIGatewayModelURI) => void }

/** Runs the actions of the notices about the chat's model. */
export function useNoticeActions({ chooseModel, onChoose }: Given) {
  const { retry } = useCatalog()
  const { cancel, signIn, waiting } = useSignInAgain()

  function act(action: ModelNoticeAction): void {
    const tell = (cause: unknown) => toast.error(`Couldn’t do that: ${action.label}`, { description: reasonOf(cause), cause })
    switch (action.kind) {
      case 'switch':
        return onChoose(action.model.uri)
      case 'choose':
        return chooseModel?.()
      case 'add-provider':
        return openLogin()
      case 'log-in':
        return openLogin({ tesselwickOnly: true })
      case 'enable':
        return void rpcClient.providerConfig.setEnabled.call({ id: action.id, enabled: true }).catch(tell)
      case 'continue':
        return void rpcClient.gateway.models.allowToContinue.call({ from: action.from, through: action.through }).catch(tell)
      case 'retry':
        return void retry().catch(tell)
      case 'sign-in':
        return void (waiting(action.account) ? cancel(action.account) : signIn(action.account, action.accountId)).catch(tell)
    }
  }
  /** While a sign-in is waiting for the browser, its button cancels it, and is labelled accordingly. */
  const asItStands = (notice: ModelNotice): ModelNotice => {
    const standing = (action: ModelNoticeAction) =>
      action.kind === 'sign-in' && waiting(action.account) ? { ...action, label: 'Cancel sign-in' } : action
    const { action, secondary } = notice
    return { ...notice, ...(action && { action: standing(action) }), ...(secondary && { secondary: standing(secondary) }) }
  }
  return { act, asItStands }
}
