import { currentCall, type ChatTemp } from '../../base/turns/call-context.ts'
import { ownTempMounts, resolveHostPath, shellPathIn } from './layout.ts'

// Programs in the sandbox know a few places of this computer under other names than the app does.

const ofCall = (): ChatTemp | undefined => currentCall().nativeReach?.temp

/** The name of a host path inside the sandbox. */
export const pathInSandbox = (hostPath: string, temp: ChatTemp | undefined = ofCall()): string =>
  temp ? shellPathIn({ ownTemp: temp.folder }, hostPath) : hostPath

/** The host path for a name inside the sandbox. */
export const pathOutOfSandbox = (named: string, temp: ChatTemp | undefined = ofCall()): string =>
  (temp && resolveHostPath(ownTempMounts(temp.folder, temp.kept), named)?.hostPath) ?? named
