import { returnToProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { listChats } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'

/**
 * Files the chats and drafts of a deleted project under it again once it is put back, except those that were filed elsewhere since. What was
 * opened to the project stays closed. Runs until the returned function is called.
 */
export function followProjectsPutBack(returnDrafts: (project: string) => void | Promise<void>): () => void {
  const bringBack = async (id: string) => {
    await returnDrafts(id)
    const chats = (await listChats()).filter(({ formerProject }) => formerProject === id)
    await Promise.all(chats.map((chat) => returnToProject(chat.id, id)))
  }
  return publisher.subscribe('project.putBack', ({ id }) => void bringBack(id).catch(captureFor('projects')))
}
