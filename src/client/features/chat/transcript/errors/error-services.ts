import { createContext, useContext } from 'react'
import type { ErrorAction } from './error-actions.ts'

export type FailureReport = { chatId: string; surface: 'model-error'; title: string; text: string }

/** What a failed reply needs from the window. Each is optional: without it, its action is left out. */
export type ErrorServices = {
  /** Receives the id of the provider connection that failed, if there was one. */
  openProviderSettings?: (providerConfigId?: string) => void
  openSite?: (url: string) => void
  /** Logs in to the app's own platform. */
  logIn?: () => void
  /** The action that signs the person in again to their own account with a provider. */
  signInAgain?: (provider: string, accountId?: string) => ErrorAction | undefined
  /** Opens the report dialog. Resolves to whether the report was sent. */
  report?: (report: FailureReport) => Promise<boolean>
}
export const ErrorServicesContext = createContext<ErrorServices>({})
export const useErrorServices = (): ErrorServices => useContext(ErrorServicesContext)
