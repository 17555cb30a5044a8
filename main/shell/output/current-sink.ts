import { currentCall } from '../../base/turns/call-context.ts'
import type { ShellOutputSink } from './forward-lines.ts'

/** The live output of the command being run, to which text can be written while it runs; absent where nobody watches. */
export const currentShellOutputSink = (): ShellOutputSink | undefined => currentCall().outputSink
