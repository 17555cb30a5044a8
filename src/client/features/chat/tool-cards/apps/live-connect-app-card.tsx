/*
 * Connects the card for requested apps to live data. It takes the transcript services from the
 * context around it, adds the workspace's apps, the sign-ins in progress and the actions, and
 * provides the result to `ConnectAppCard`. That card can therefore get all of this from the
 * context.
 */
import { useMutation } from '@tanstack/react-query'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useAtomValue } from 'jotai'
import { useMemo } from 'react'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { ConnectAppCard } from '../cards/connect-app-card.tsx'
import {
  TranscriptServicesContext,
  useTranscriptServices,
  type ToolCardProps,
  type TranscriptServices,
} from '../../../../common/chats/contexts.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { ConnectWay } from '../../../apps/page/connect-panel.tsx'
import { signInsWaitingAtom } from '../../../apps/sign-in/waiting.ts'
import { useWorkspaceApps } from '../../../apps/use-apps.ts'

/** The card on which an agent asks to connect apps. It shows their current state, and ways to connect them. */
export function LiveConnectAppCard(props: ToolCardProps) {
  const given = useTranscriptServices()
  const apps = useWorkspaceApps()
  const waiting = useAtomValue(signInsWaitingAtom)
  const { mutate: decline } = useMutation(
    rpcClient.apps.decline.mutationOptions({
      onError: (cause) => toast.error('Couldn’t skip this app', { cause, description: reasonOf(cause) }),
    }),
  )
  // Spreads `given` first, so the live entries win over those of the same name. An app without a
  // status counts as `untested`, and `apps` stays undefined until the apps are known.
  const services = useMemo(
    (): TranscriptServices => ({
      ...given,
      ConnectApp: ConnectRow,
      apps: apps?.map(({ status = 'untested', ...app }) => ({ ...app, status })),
      signInsWaiting: new Set(Object.keys(waiting)),
      skipApp: (slug) => decline({ slug }),
    }),
    [apps, decline, given, waiting],
  )
  return (
    <TranscriptServicesContext value={services}>
      <ConnectAppCard {...props} />
    </TranscriptServicesContext>
  )
}

/**
 * Defined outside the card so that its identity is stable. A component created during render would
 * be mounted anew each time and lose its state.
 */
function ConnectRow({ chatId, slug }: { chatId?: string; slug: string }) {
  const app = useWorkspaceApps()?.find((one) => one.slug === slug)
  // An absent or malformed chat id becomes undefined here, because `safeParse` does not throw.
  return app ? <ConnectWay app={app} chatId={ChatIdSchema.safeParse(chatId).data} /> : null
}
