/*
 * Looks a skill up by name in a freshly requested list and opens its folder. A missing skill or a
 * failed request ends in a toast, so callers needn't catch either.
 */
import { folderHref } from '../../../../shared/screen-routes.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

/** Opens the folder of the skill that a link names. */
export async function showSkill(name: string, openScreen: (href: string) => void): Promise<void> {
  try {
    const skills = await rpcClient.workspace.skill.list.call()
    // The first skill with that qualified name or alias wins.
    const skill = skills.find(({ aliases, qualifiedName }) => qualifiedName === name || aliases.includes(name))
    if (skill) openScreen(folderHref(skill.path))
    else toast('No skill by that name', { description: 'It may have been deleted, or it is on another computer.' })
  } catch (cause) {
    toast.error('Couldn’t open the skill', { cause })
  }
}
