import { silentLogger, type Logger } from '@tesselwick/shared/logger.ts'

/** What toasts need of their window. They are made outside components, so the window's start hands it over once. */
type ToastServices = {
  logger: Pick<Logger, 'error'>
  /** Keeps what the person was shown in their action log. */
  recordWindowAction(action: { kind: 'error'; message: string }): void
  isDeveloperMode(): boolean
}

let services: ToastServices = { logger: silentLogger, recordWindowAction() {}, isDeveloperMode: () => false }
export const toastServices = () => services

export function provideToastServices(provided: Partial<ToastServices>): void {
  services = { ...services, ...provided }
}
