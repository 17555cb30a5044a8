/*
 * Wraps the window in the contexts that its components share. The query client has to be
 * outermost, because `LivePreferences` right below it already runs a query; what that yields goes
 * to everything further in, the theme included.
 */
import { QueryClientProvider, useQuery } from '@tanstack/react-query'
import { useEffect, useMemo, type ReactNode } from 'react'
import { PreferencesContext, type PreferencesSource, type WindowPreferences } from '../../hooks/use-preferences.ts'
import { api } from '../../lib/bridge-api.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { sharedQueryClient } from '../../rpc/query-client.ts'
import { ReportErrorContext, type ReportErrorProps } from '../error-cards/report-error.ts'
import { FileSystemIconSpriteSheet } from '../file-visuals/sprite-sheet.tsx'
import { late } from '../late.tsx'
import { ThemeProvider } from '../theme-provider.tsx'
import { provideToastServices } from '../ui/toast/index.ts'
import { toast } from '../ui/toast/toast.tsx'
import { TooltipProvider } from '../ui/tooltip.tsx'

const ReportErrorButton = late<ReportErrorProps>(async () => (await import('../report-error-button.tsx')).ReportErrorButton)
/**
 * Made once at module level, so the context value keeps its identity and no render of the
 * providers reaches its readers.
 */
const reportErrorButton = (props: ReportErrorProps) => <ReportErrorButton {...props} />

export const WindowProviders = ({ children }: { children?: ReactNode }) => (
  <QueryClientProvider client={sharedQueryClient}>
    <LivePreferences>
      <ThemeProvider>
        <FileSystemIconSpriteSheet />
        <ReportErrorContext value={reportErrorButton}>
          <TooltipProvider>{children}</TooltipProvider>
        </ReportErrorContext>
      </ThemeProvider>
    </LivePreferences>
  </QueryClientProvider>
)

/** Provides the person's preferences: first those from page load, then the live ones. */
function LivePreferences({ children }: { children?: ReactNode }) {
  const { data } = useQuery(liveOptions(rpcClient.preferences.live.get)())
  // Undefined only where neither the live query nor the page load gave any; readers have to cope
  // with that.
  const preferences: WindowPreferences | undefined = data ?? api?.initialPreferences
  const isDeveloperMode = preferences?.developerMode ?? false
  // Toasts get the flag through a function, and the effect hands over a new one whenever the flag
  // changes.
  useEffect(() => provideToastServices({ isDeveloperMode: () => isDeveloperMode }), [isDeveloperMode])
  // Readers render again only when the preferences themselves change.
  const source = useMemo((): PreferencesSource => ({ preferences, setTheme }), [preferences])
  return <PreferencesContext value={source}>{children}</PreferencesContext>
}

/**
 * Stores nothing here: a new theme shows once the live preferences bring it, and a failed call
 * leaves the old one standing with a toast.
 */
const setTheme: PreferencesSource['setTheme'] = (theme) =>
  void rpcClient.preferences.setTheme.call({ theme }).catch((cause: unknown) => toast.error('Couldn’t change the theme', { cause }))
