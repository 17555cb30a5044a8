import { useQuery } from '@tanstack/react-query'
import { AppWindow } from 'lucide-react'
import { createContext, useContext } from 'react'

/** Asks the system for the icon of a Mac's app by its name. The window provides it on macOS alone. */
export const MacAppIconContext = createContext<((input: { app: string }) => Promise<{ url?: string }>) | undefined>(undefined)

/** An app of the computer as permission cards and Settings show it. */
export function MacAppIcon({ app }: { app: string }) {
  const read = useContext(MacAppIconContext)
  const { data } = useQuery({
    queryKey: ['mac-app-icon', app],
    queryFn: async (): Promise<{ url?: string }> => (await read?.({ app })) ?? {},
    enabled: read !== undefined,
    staleTime: Infinity,
    gcTime: Infinity,
    retry: false,
  })
  if (data?.url) return <img alt="" className="size-6 shrink-0" draggable={false} src={data.url} />
  return <AppWindow absoluteStrokeWidth aria-hidden className="shrink-0 text-muted-foreground" size={24} strokeWidth={1.5} />
}
