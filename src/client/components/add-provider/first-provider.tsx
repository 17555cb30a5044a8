import { useQuery } from '@tanstack/react-query'
import type { ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { Plug } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { rpcClient } from '../../rpc/client.ts'
import { late } from '../late.tsx'
import { useDefaultModelURI } from '../main-model/use-default-model-uri.ts'
import { Button } from '../ui/button.tsx'
import { Spinner } from '../ui/spinner.tsx'
import { useModelCatalog, useProviderConfigs } from './connections.ts'
import { WordsWithCommands } from './words-with-commands.tsx'

const AddProviderSheet = late(async () => (await import('./sheet/add-provider-sheet.tsx')).AddProviderSheet)

/** A new connection's models are read before one of them can be talked to. Where none is found, the person looks for themselves. */
const FIRST_MODEL_WITHIN_MS = 5_000

/** Stands in a new chat's place for as long as there is no model to talk to; then its children do. */
export function FirstProvider({ children }: { children: ReactNode }) {
  const providers = useProviderConfigs()
  const catalog = useModelCatalog()
  const locked = useQuery(rpcClient.providerConfig.whyLocked.queryOptions({ enabled: providers?.length === 0 }))
  // An account that is signed in gives models without a connection of the person's.
  const hasSome = Boolean(providers?.length || catalog?.models.length)
  const [isConnecting, setConnecting] = useState(false)
  const isFirst = useFirstConnection(hasSome, providers !== undefined)
  // Nothing flashes up before it is known whether a connection exists.
  if (!providers) return null
  // An account whose plan is still being tried is there already, and the surface that tries it has to stay.
  if (hasSome && !isFirst && !isConnecting) return children
  if (locked.isPending) return null
  const head = (
    <div className="grid justify-items-center gap-3 text-center">
      <div className="grid size-11 place-items-center rounded-xl bg-card text-muted-foreground shadow-md-soft inset-ring inset-ring-border">
        <Plug size={20} />
      </div>
      {locked.data ? (
        <>
          <div className="text-base text-pretty text-muted-foreground" role="alert">
            <WordsWithCommands text={locked.data} />
          </div>
          <Button disabled={locked.isFetching} onClick={() => void locked.refetch()} variant="outline">
            {locked.isFetching && <Spinner className="size-3.5" delay={0} />}
            Try again
          </Button>
        </>
      ) : (
        <p className="text-base text-balance text-muted-foreground">
          Tesselwick needs a model to talk to. Use a plan that you already pay for, a key, or a server on this computer.
        </p>
      )}
    </div>
  )
  return (
    <section
      aria-label="Connect a model"
      // As high as the form gets: what a person has chosen stays where it was while more fields come below it.
      className="mx-auto min-h-[min(32.5rem,70vh)] w-full max-w-116 text-sm select-none"
    >
      <AddProviderSheet
        head={head}
        isShort
        onComplete={() => {}}
        onTesselwickSignedIn={(result) => void showSignedIn(result)}
        onWaitingChange={setConnecting}
      />
    </section>
  )
}

const showSignedIn = async (result: ConnectResult) =>
  (await import('../connect-button/show-connect-toast.tsx')).showConnectToast(result, 'tesselwick')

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
