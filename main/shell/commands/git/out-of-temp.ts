import os from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { Rule } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { chatTempsDirIn } from '@tesselwick/workspace/lib/files/open-places.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { captureFor } from '../../../base/capture-exception.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'
import { chatsHaveOwnTemp } from '../../paths/chat-temp.ts'
import { lookAt } from '../../paths/look-at.ts'
import { repositoryAround } from '../../paths/repositories.ts'
import { searchRepositories } from '../../paths/repositories-search.ts'
import { chosenTempFolders } from '../../paths/spelling.ts'
import { topsOf } from './places-in-journal.ts'
import { tellWithNextCommand } from './repository-guard.ts'
import { setAsideAll, setAsideNote, whole, type Starter } from './settings/starters.ts'
import { runsForStatus, startersIn } from './starters-in.ts'

// Where only agents' programs use git, nobody looks at the repositories that they make. Once the person takes something out of there, their own
// git obeys what is in it.

/** How long the person waits until everything in a folder has been looked at, which goes on afterwards. */
const MOST_WAIT_MS = 500

/** Sets aside what could start a program in those of these things that the person has taken out of a temporary folder of agents. */
export async function judgeOutOfTemp(taken: readonly { from: string; to: string }[]): Promise<void> {
  const left = taken.flatMap(({ from, to }) => {
    const temp = tempAround(from)
    return temp && !isAtOrIn(temp.folder, to) ? { temp, to } : []
  })
  if (left.length === 0) return
  const judging = Promise.all(left.map(({ temp, to }) => judge(temp, to).catch(captureFor('made-repositories'))))
  await Promise.race([judging, sleep(MOST_WAIT_MS, undefined, { ref: false })])
}

type Temp = { folder: string; chatId?: ChatId }

function tempAround(given: string): Temp | undefined {
  if (!hasWorkspaceConfig()) return undefined
  const around = path.dirname(given)
  const place = path.join(canonicalizeThroughMissing(around) ?? around, path.basename(given))
  const temps = chatTempsDirIn(getWorkspaceConfig().workspaceMachineDir)
  const ofChats = canonicalizeThroughMissing(temps) ?? temps
  if (isAtOrIn(ofChats, place)) {
    const [name = ''] = path.relative(ofChats, place).split(path.sep)
    const chatId = ChatIdSchema.safeParse(name).data
    return { folder: path.join(ofChats, name), ...(chatId && { chatId }) }
  }
  const folder = chosenTempFolders().folders.find((each) => isAtOrIn(each, place))
  return folder === undefined || chatsHaveOwnTemp() ? undefined : { folder }
}

async function judge({ chatId, folder }: Temp, place: string): Promise<void> {
  const rule = (at: string): Rule => ({ level: 'allow', path: at, source: 'system' })
  const rules = { home: os.homedir(), rules: [folder, place].map(rule), dangerouslyAllowEveryFolder: false }
  const setAsideIn = (top: string, chosen: (starters: readonly Starter[]) => readonly Starter[]) => {
    // In the computer's own temporary folder, the person can have made it.
    const found = startersIn(top, { rules }).filter((each) => chatId !== undefined || runsForStatus(each))
    const cut = found.length > 0 ? chosen(found) : []
    if (cut.length === 0) return
    setAsideAll(cut)
    tellWithNextCommand(chatId, [setAsideNote(top, cut)])
  }
  await searchRepositories([place], (top) => setAsideIn(top, (found) => found), { isLeftOut: () => false })
  // It can also be part of a repository around it, or complete one there.
  const around = repositoryAround(path.dirname(place))?.workTree
  const completed = topsOf(place)
  for (const top of new Set([...completed, ...(around === undefined ? [] : [around])]))
    setAsideIn(top, (found) => {
      const brought = found.filter(({ file }) => isAtOrIn(place, file))
      const own = path.join(top, '.git')
      return brought.length === 0 && isAtOrIn(lookAt(own) ? own : top, place) && completed.includes(top) ? [whole(place)] : brought
    })
}
