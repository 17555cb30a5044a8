import { useQuery } from '@tanstack/react-query'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { WordsWithCommands } from '../../providers/add/words-with-commands.tsx'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'

/**
 * Says why an app's key can't be read, and asks the keyring again, also when the person comes back to the window. The list of apps changes
 * once it answers.
 */
export function UnlockKeyring({ app: { locked, name, status } }: { app: ListedApp }) {
  const { isFetching, refetch } = useQuery(rpcClient.providerConfig.whyKeysAreNotSaved.queryOptions())
  return (
    <>
      <div className="text-sm text-pretty text-muted-foreground" role="alert">
        <WordsWithCommands text={locked ?? ''} />
      </div>
      {status === 'connected' && <p className="text-sm text-pretty text-muted-foreground">{name} stays connected meanwhile.</p>}
      <div>
        <WorkingButton isWorking={isFetching} onClick={() => void refetch()} size="sm" variant="brand">
          Try again
        </WorkingButton>
      </div>
    </>
  )
}
