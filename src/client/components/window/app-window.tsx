import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { ICON_CONTEXT_VALUE } from '../../lib/icon-context.ts'
import { ThemeProvider } from '../theme-provider.tsx'
import { WindowBorderOutline } from './window-border.tsx'
import { WindowFrame } from './window-frame.tsx'

/** Everything that a window asks the main process for, kept once for all its tabs. */
export const sharedQueryClient = new QueryClient()

export function AppWindow() {
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <ThemeProvider>
        <LucideProvider {...ICON_CONTEXT_VALUE}>
          <WindowFrame />
        </LucideProvider>
        <WindowBorderOutline />
      </ThemeProvider>
    </QueryClientProvider>
  )
}
