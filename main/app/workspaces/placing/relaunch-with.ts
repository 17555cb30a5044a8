import { getRelaunch } from '../../quit/relaunch.ts'

/** Restarts with the choice made just before; where the app can't restart itself, the next launch follows it. */
export async function relaunchWith(beforeRestart: () => void): Promise<'relaunching' | 'canceled' | 'unsupported'> {
  const { canRelaunch, relaunchApp } = getRelaunch()
  if (canRelaunch()) return relaunchApp({ beforeRestart })
  beforeRestart()
  return 'unsupported'
}
