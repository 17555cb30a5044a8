import { currentCall } from '../../base/turns/call-context.ts'
import type { ShellOutputSink } from './forward-lines.ts'

/** The live output of the current command, to which text can be written while it runs. Undefined if nobody is watching. */
export const currentShellOutputSink = (): ShellOutputSink | undefined => currentCall().outputSink
