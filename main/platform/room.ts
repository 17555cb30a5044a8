import { platformConfigurations, registerAccountConfigurations } from '../providers/configurations/account-configurations.ts'
import type { Room } from '../room.ts'
import { installPlatformServices, platformServices, type PlatformServices } from './from-above.ts'
import { auth, user } from './procedures.ts'
import { getToken } from './session/session-store.ts'

/** The person's account with the app's makers, and what is asked of their platform on it. */
export function platformRoom(services: PlatformServices) {
  installPlatformServices(services)
  registerAccountConfigurations('tesselwick', () =>
    platformConfigurations({ apiBaseUrl: platformServices().apiBaseUrl(), token: getToken() }),
  )
  return { procedures: { auth, user } } satisfies Room
}
