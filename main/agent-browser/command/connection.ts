import path from 'node:path'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { mkdirSync } from '../../base/files/own-data.ts'
import type { Layout } from '../../shell/contracts.ts'
import { programSearchPath } from '../../shell/launch/command-context.ts'
import { inheritedEnv } from '../../shell/launch/inherited-env.ts'
import { agentSpellingOfFileUrls } from '../chat-tabs/file-url-spelling.ts'
import { AGENT_BROWSER_IDLE_TIMEOUT_MS } from '../program/daemons.ts'
import { agentBrowserSocketDir, agentPictures } from '../program/places.ts'
import { runAgentBrowser } from '../program/run.ts'
import { daemonPolicyPath, SIDE_DOOR_SUBCOMMAND } from '../program/side-door.ts'
import type { ProgramResult } from '../services.ts'
import { parseAgentBrowserArgs } from './invocation.ts'
import { withTabIds } from './tab-words.ts'

export type RunWords = (
  args: readonly string[],
  given?: { input?: Uint8Array | undefined; signal?: AbortSignal | undefined },
) => Promise<ProgramResult>

/**
 * Creates the function that runs the program for one session. With the bridge's address, the program drives the chat's tabs; without it, a
 * browser that it starts when a command needs one. The address is passed in the environment, since anyone on the computer can read a
 * command line.
 */
export function createProgramRunner({ bridge, layout, sessionId }: { bridge?: string; layout: Layout; sessionId: SessionId }): RunWords {
  const socketDir = agentBrowserSocketDir()
  const pictures = agentPictures(sessionId)
  for (const folder of [socketDir, pictures]) mkdirSync(folder, { recursive: true, mode: 0o700 })
  const env = {
    ...inheritedEnv(),
    PATH: programSearchPath({}),
    // The program's own files go here, not into the person's home folder.
    HOME: socketDir,
    // In a temporary folder shared with agents, their programs could change the program's files or redirect its writes. It can't be a
    // subfolder of this one either: a browser that the program starts makes a socket there, whose path would become too long.
    TEMP: socketDir,
    TMP: socketDir,
    TMPDIR: socketDir,
    AGENT_BROWSER_ACTION_POLICY: daemonPolicyPath(sessionId),
    AGENT_BROWSER_IDLE_TIMEOUT_MS: String(AGENT_BROWSER_IDLE_TIMEOUT_MS),
    AGENT_BROWSER_NO_VERSION_CHECK: '1',
    AGENT_BROWSER_SCREENSHOT_DIR: pictures,
    AGENT_BROWSER_SOCKET_DIR: socketDir,
    // Without the pin, a tab that one session opens would become the tab that all others drive.
    ...(bridge !== undefined && { AGENT_BROWSER_CDP: bridge, AGENT_BROWSER_PIN_TAB: '1' }),
  }
  const scrub = (output: string) => {
    const spelled = agentSpellingOfFileUrls(output, layout)
    return bridge === undefined ? spelled : withTabIds(withoutAddress(spelled, bridge))
  }
  const downloads = path.join(layout.chat.hostRoot, CHAT_FOLDER_NAMES.downloads)
  return async (args, { input, signal } = {}) => {
    const { subcommand } = parseAgentBrowserArgs(args)
    const { stderr, stdout, ...result } = await runAgentBrowser({
      args: ['--session', sessionId, ...args],
      subcommand,
      configPath: path.join(socketDir, 'config.json'),
      cwd: socketDir,
      // Setting a download folder makes the program start a browser first, even for a daemon that should only close its port.
      env: subcommand === SIDE_DOOR_SUBCOMMAND ? env : { ...env, AGENT_BROWSER_DOWNLOAD_PATH: downloads },
      input,
      signal,
      stateDir: socketDir,
    })
    return { ...result, stdout: scrub(stdout), stderr: scrub(stderr) }
  }
}

/** Removes the bridge's address from the output: anyone who has it can reach the session's tabs. */
function withoutAddress(output: string, bridge: string): string {
  const secret = bridge.replace(/^\w+:\/\/[^/]*/, '')
  return output.replaceAll(bridge, '(this browser)').replaceAll(secret, '')
}
