import { silentLogger, type Logger } from '@tesselwick/shared/logger.ts'

/** What toasts need from their window. The window sets this once when it starts, because toasts are created outside of components. */
type ToastServices = {
  logger: Pick<Logger, 'error'>
  /** Records in the action log what the person was shown. */
  recordWindowAction(action: { kind: 'error'; message: string }): void
  isDeveloperMode(): boolean
}

let services: ToastServices = { logger: silentLogger, recordWindowAction() {}, isDeveloperMode: () => false }
export const toastServices = () => services

export function provideToastServices(provided: Partial<ToastServices>): void {
  services = { ...services, ...provided }
}
