import { createContext, useContext } from 'react'
import type { ErrorAction } from './error-actions.ts'

export type FailureReport = { chatId: string; surface: 'model-error'; title: string; text: string }

/** What a failed reply needs of the window. Each is optional: without it the row leaves out the action that needs it. */
export type ErrorServices = {
  /** Given the connection that was asked, where one was. */
  openProviderSettings?: (providerConfigId?: string) => void
  /** Logs in to the app's own platform. */
  logIn?: () => void
  /** How the person signs in to their own account with a provider again. */
  signInAgain?: (provider: string, accountId?: string) => ErrorAction | undefined
  /** Opens the report dialog; answers whether the report was sent. */
  report?: (report: FailureReport) => Promise<boolean>
}
export const ErrorServicesContext = createContext<ErrorServices>({})
export const useErrorServices = (): ErrorServices => useContext(ErrorServicesContext)
