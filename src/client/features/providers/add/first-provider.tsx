import { useQuery } from '@tanstack/react-query'
import { useEffect, useState, type ReactNode } from 'react'
import { api } from '../../../common/base/bridge-api.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { late } from '../../../kit/ui/late.tsx'
import { useDefaultModelURI } from '../../../common/models/main-model/use-default-model-uri.ts'
import { useModelCatalog, useProviderConfigsQuery } from './connections.ts'

const WaysToFirstModel = late(async () => (await import('./ways-to-first-model.tsx')).WaysToFirstModel)

/**
 * How long to wait for the models of a new connection before showing the chat. If none are found, the person can look for the cause there.
 */
const FIRST_MODEL_WITHIN_MS = 5_000

/** Known before the connections are read, so that the question why keys are locked doesn't have to wait for them. */
const startsWithout = api?.initialSetupState?.facts.hasOwnAI === false

/** Takes the place of a new chat until there is a model to talk to, and then shows its children. */
export function FirstProvider({ children }: { children: ReactNode }) {
  const { data: providers, failureCount } = useProviderConfigsQuery()
  const [isUnreadable, setUnreadable] = useState(false)
  if (failureCount > 0 && !isUnreadable) setUnreadable(true)
  const catalog = useModelCatalog()
  const isWithout = providers ? providers.length === 0 : startsWithout
  const locked = useQuery(rpcClient.providerConfig.whyLocked.queryOptions({ enabled: isWithout }))
  // A signed-in account provides models without any connection that the person added.
  const hasSome = Boolean(providers?.length || catalog?.models.length)
  const [isConnecting, setConnecting] = useState(false)
  const isFirst = useFirstConnection(hasSome, providers !== undefined)
  // Wait until the connections are known, so that nothing flashes up. If they can't be read, as before the workspace opens, people can write.
  if (!providers) return isUnreadable ? children : null
  // An account counts as connected while its plan is still being checked, but the sign-in has to stay on screen until that is done.
  if (hasSome && !isFirst && !isConnecting) return children
  if (locked.isPending) return null
  return (
    <section
      aria-label="Connect a model"
      // As high as the form can get, so that the fields already filled in don't move when more appear below.
      className="mx-auto min-h-[min(32.5rem,70vh)] w-full max-w-116 text-sm select-none"
    >
      <WaysToFirstModel
        isAsking={locked.isFetching}
        onAskAgain={() => void locked.refetch()}
        onWaitingChange={setConnecting}
        whyLocked={locked.data ?? undefined}
      />
    </section>
  )
}

/** Whether the person is connecting their first provider here. Stays true until there is a model for their next message. */
function useFirstConnection(hasSome: boolean, isKnown: boolean): boolean {
  const hasModel = Boolean(useDefaultModelURI().modelURI)
  const [isFirst, setFirst] = useState(false)
  if (isKnown && !hasSome && !isFirst) setFirst(true)
  if (isFirst && hasSome && hasModel) setFirst(false)
  useEffect(() => {
    if (!isFirst || !hasSome) return undefined
    const timer = setTimeout(() => setFirst(false), FIRST_MODEL_WITHIN_MS)
    return () => clearTimeout(timer)
  }, [hasSome, isFirst])
  return isFirst
}
