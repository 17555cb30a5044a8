import { useQuery } from '@tanstack/react-query'
import { AppWindow } from 'lucide-react'
import { drawableAddress } from '../../../../../shared/app-files.ts'
import { isMacOS } from '../../../../../shared/os-conventions.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'

/** An app's icon on permission cards and in Settings. On macOS it is the app's own. */
export function MacAppIcon({ app }: { app: string }) {
  const options = { enabled: isMacOS(), gcTime: Infinity, input: { app }, retry: false, staleTime: Infinity }
  const url = useQuery(rpcClient.mac.appIcon.queryOptions(options)).data?.url
  if (url) return <img alt="" className="size-6 shrink-0" draggable={false} src={drawableAddress(url)} />
  return <AppWindow absoluteStrokeWidth aria-hidden className="shrink-0 text-muted-foreground" size={24} strokeWidth={1.5} />
}
