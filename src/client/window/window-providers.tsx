/*
 * Wraps a window's content in the providers it shares: queries, preferences, theme, error reports
 * and tooltips. The query client must be outermost, because LivePreferences subscribes through it.
 * Preferences flow down from the live query, and a theme change goes to the server and comes back
 * the same way.
 */
import { QueryClientProvider, useQuery } from '@tanstack/react-query'
import { useEffect, useMemo, type ReactNode } from 'react'
import { PreferencesContext, type PreferencesSource, type WindowPreferences } from '../common/base/use-preferences.ts'
import { api } from '../common/base/bridge-api.ts'
import { liveOptions, rpcClient } from '../common/base/rpc/client.ts'
import { sharedQueryClient } from '../common/base/rpc/query-client.ts'
import { ReportErrorContext, type ReportErrorProps } from '../common/errors/report-error.ts'
import { FileSystemIconSpriteSheet } from '../common/file-visuals/sprite-sheet.tsx'
import { late } from '../kit/ui/late.tsx'
import { ThemeProvider } from '../common/base/theme-provider.tsx'
import { provideToastServices } from '../kit/ui/toast/index.ts'
import { toast } from '../kit/ui/toast/toast.tsx'
import { TooltipProvider } from '../kit/ui/tooltip.tsx'

const ReportErrorButton = late<ReportErrorProps>(
  async () => (await import('../features/feedback/report-error-button.tsx')).ReportErrorButton,
)
/**
 * Defined once outside the components, so the context value never changes and its readers don't
 * re-render for it.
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
  // Until the live query has data, the values from page load stand in, so the first render needn't
  // wait for the server.
  const preferences: WindowPreferences | undefined = data ?? api?.initialPreferences
  const isDeveloperMode = preferences?.developerMode ?? false
  // The function passed on holds the value of one render, so it is provided again whenever
  // developer mode changes.
  useEffect(() => provideToastServices({ isDeveloperMode: () => isDeveloperMode }), [isDeveloperMode])
  // Keeps the same object until the preferences change; a new one on each render would re-render
  // every reader of the context. setTheme is a constant and needs no place among the dependencies.
  const source = useMemo((): PreferencesSource => ({ preferences, setTheme }), [preferences])
  return <PreferencesContext value={source}>{children}</PreferencesContext>
}

/**
 * Nothing is changed locally here, so a failed call leaves the shown theme alone and only raises a
 * toast.
 */
const setTheme: PreferencesSource['setTheme'] = (theme) =>
  void rpcClient.preferences.setTheme.call({ theme }).catch((cause: unknown) => toast.error('Couldn’t change the theme', { cause }))
