import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import type { SkillRecord } from '../skills/skill-record.ts'

// What rooms with parts of the person's setup provide for sessions. If such a room is absent, sessions aren't told about its subject and
// record nothing about it.

/** An app of the workspace, as it is set up on this computer. */
export type ListedApp = {
  slug: string
  name: string
  /** The manifest's type. An app of type `web` is used at its `url`. */
  type: string
  url?: string
  /** The person's own name for the app's account. `standing` says as whom the app is signed in. */
  account?: string
  /** Changes whenever the contents of the app's folder change. */
  fingerprint: string
  /** Whether the app is connected with its current manifest. */
  isConnected: boolean
  /** Describes the connection in words, for a chat. */
  standing: string
}

export type AppsSource = {
  /** Returns the apps sorted by name. Apps whose setup can't be read are listed separately, with the reason. */
  listApps: () => Promise<{ apps: readonly ListedApp[]; invalid: readonly { slug: string; message: string }[] }>
  /** Returns the slugs of all services in the app's directory, in its order. */
  catalogSlugs: () => Promise<readonly string[]>
  /** Returns null if the guide says nothing beyond how all such apps are used. */
  readAppGuide: (slug: string) => Promise<string | null>
}

export type ListedSkill = Pick<SkillRecord, 'description' | 'id' | 'modelInvocable' | 'name' | 'qualifiedName' | 'source'>
/** Renders the list of skills within a limit of characters. Also returns how many entries were shortened or left out. */
export type RenderSkillCatalog = (skills: readonly ListedSkill[]) => { text: string; shortened: number; omitted: number }

export type SkillsSource = {
  /** Returns all skills that the agent can load. */
  listSkills: () => Promise<readonly ListedSkill[]>
  /** Whether a name in a link refers to one of the skills. */
  hasSkill: (name: string) => Promise<boolean>
  /** Returns the workspace's own skills by name, each with a fingerprint that changes whenever its folder does. */
  workspaceSkills: () => Promise<Readonly<Record<string, string>>>
  renderSkillCatalog: RenderSkillCatalog
}

export const appsSource = joint<AppsSource>('appsSource')
export const skillsSource = joint<SkillsSource>('skillsSource')
/** Lists commands of this computer's shell that the bash tool doesn't mention. Empty if there are none. */
export const furtherCommands = joint<() => Promise<string>>('furtherCommands')
/** Describes the parameters of `generate_image` for a model's connection. */
export const imageOptions = joint<(model: AIGatewayModel) => Promise<string | undefined>>('imageOptions')
