import { currentCall, type ChatTemp } from '../../base/turns/call-context.ts'
import { ownTempMounts, resolveHostPath, shellPathIn } from './layout.ts'

// What the app starts in the sandbox knows a few places of this computer by other names than the app.

const ofCall = (): ChatTemp | undefined => currentCall().nativeReach?.temp

/** The name by which a program in the sandbox knows a place of this computer. */
export const pathInSandbox = (hostPath: string, temp: ChatTemp | undefined = ofCall()): string =>
  temp ? shellPathIn({ ownTemp: temp.folder }, hostPath) : hostPath

/** The place of this computer that a program in the sandbox knows by a name. */
export const pathOutOfSandbox = (named: string, temp: ChatTemp | undefined = ofCall()): string =>
  (temp && resolveHostPath(ownTempMounts(temp.folder, temp.kept), named)?.hostPath) ?? named
