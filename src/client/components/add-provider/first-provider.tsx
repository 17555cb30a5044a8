import { useQuery } from '@tanstack/react-query'
import { useEffect, useState, type ReactNode } from 'react'
import { api } from '../../lib/bridge-api.ts'
import { rpcClient } from '../../rpc/client.ts'
import { late } from '../late.tsx'
import { useDefaultModelURI } from '../main-model/use-default-model-uri.ts'
import { useModelCatalog, useProviderConfigs } from './connections.ts'

const WaysToFirstModel = late(async () => (await import('./ways-to-first-model.tsx')).WaysToFirstModel)

/** A new connection's models are read before one of them can be talked to. Where none is found, the person looks for themselves. */
const FIRST_MODEL_WITHIN_MS = 5_000

/** Nothing could be talked to as the window opened: what there is to say of it is asked for at once, not after the connections. */
const startsWithout = api?.initialSetupState?.facts.hasOwnAI === false

/** Stands in a new chat's place for as long as there is no model to talk to; then its children do. */
export function FirstProvider({ children }: { children: ReactNode }) {
  const providers = useProviderConfigs()
  const catalog = useModelCatalog()
  const isWithout = providers ? providers.length === 0 : startsWithout
  const locked = useQuery(rpcClient.providerConfig.whyLocked.queryOptions({ enabled: isWithout }))
  // An account that is signed in gives models without a connection of the person's.
  const hasSome = Boolean(providers?.length || catalog?.models.length)
  const [isConnecting, setConnecting] = useState(false)
  const isFirst = useFirstConnection(hasSome, providers !== undefined)
  // Nothing flashes up before it is known whether a connection exists.
  if (!providers) return null
  // An account whose plan is still being tried is there already, and the surface that tries it has to stay.
  if (hasSome && !isFirst && !isConnecting) return children
  if (locked.isPending) return null
  return (
    <section
      aria-label="Connect a model"
      // As high as the form gets: what a person has chosen stays where it was while more fields come below it.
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

/** Whether the person connects their first provider here: from the empty form on, until a model is there for what they write next. */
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
