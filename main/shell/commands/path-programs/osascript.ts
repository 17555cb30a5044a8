import { MAC_APPS } from '../../../base/mac/mac-apps.ts'
import { defineCommand } from '../../contracts.ts'

/** How the agent calls the command for apps. */
const APP_COMMAND = 'tesselwick app'

/** What the agent reads when it tries to run AppleScript, which could control the person's apps past all rules. */
export function osascriptRefusal(): string {
  const names = MAC_APPS.map(({ name }) => name).join(', ')
  return `AppleScript you write doesn't run here. ${names} are apps (\`${APP_COMMAND} catalog ${MAC_APPS[0]?.server ?? ''}\` has one's set-up line), reached with \`${APP_COMMAND} call\` once connected. Any other app has no way in from here, so tell the person what you couldn't do in it.`
}

export const osascriptCommand = defineCommand('osascript', async () => ({ exitCode: 1, stdout: '', stderr: `${osascriptRefusal()}\n` }))
