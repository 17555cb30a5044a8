import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { joinHostPath, relativeHostPath } from '../../../../shared/host-path.ts'
import { currentOs } from '../../../../shared/os-conventions.ts'
import { api } from '../../base/bridge-api.ts'

const GUARDED_IN_HOME = ['Desktop', 'Documents', 'Downloads', 'Library/Mobile Documents']

/**
 * Whether macOS asks the person for permission when the app first reads a path. Just passing over a row with the pointer or the selection
 * mustn't trigger that question.
 */
export function macosAsksFirst(hostPath: string, { home = api?.homeDir, os = currentOs() } = {}): boolean {
  if (os !== 'mac') return false
  const path = expandHomePath(hostPath, home)
  const isGuarded = home !== undefined && GUARDED_IN_HOME.some((name) => relativeHostPath(joinHostPath(home, name), path) !== undefined)
  return isGuarded || /^\/Volumes\/+[^/]/.test(path)
}
