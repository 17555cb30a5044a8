import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import type { SkillRecord } from '../skills/skill-record.ts'

// What rooms that keep the person's setup tell of it. While one is absent, sessions are told nothing of its subject and record nothing
// of it.

/** An app of the workspace, as it stands on this computer. */
export type ListedApp = {
  slug: string
  name: string
  /** The manifest's type; `web` is worked on at its `url`. */
  type: string
  url?: string
  account?: string
  /** Differs as soon as the app's folder holds something else. */
  fingerprint: string
  /** For the manifest as it stands. */
  isConnected: boolean
  /** The connection in words for a chat. */
  standing: string
}

export type AppsSource = {
  /** By name; an app whose setup cannot be read stands apart, with what is wrong. */
  listApps: () => Promise<{ apps: readonly ListedApp[]; invalid: readonly { slug: string; message: string }[] }>
  /** The slugs of the services that the app's directory knows, in its order. */
  catalogSlugs: () => Promise<readonly string[]>
  /** Nothing where it says no more than how every such app is reached. */
  readAppGuide: (slug: string) => Promise<string | null>
}

export type ListedSkill = Pick<SkillRecord, 'description' | 'id' | 'modelInvocable' | 'name' | 'qualifiedName' | 'source'>
/** The list of skills within its budget of characters, with how much of it was cut. */
export type RenderSkillCatalog = (skills: readonly ListedSkill[]) => { text: string; shortened: number; omitted: number }

export type SkillsSource = {
  /** All that the agent can load. */
  listSkills: () => Promise<readonly ListedSkill[]>
  /** Whether a name, as a link writes it, means one of them. */
  hasSkill: (name: string) => Promise<boolean>
  /** The workspace's own by name, each with a fingerprint that differs as soon as its folder holds something else. */
  workspaceSkills: () => Promise<Readonly<Record<string, string>>>
  renderSkillCatalog: RenderSkillCatalog
}

export const appsSource = joint<AppsSource>('appsSource')
export const skillsSource = joint<SkillsSource>('skillsSource')
/** The commands of this computer's shell beyond those that the bash tool lists; empty for none. */
export const furtherCommands = joint<() => Promise<string>>('furtherCommands')
/** What `generate_image` takes for a model's connection. */
export const imageOptions = joint<(model: AIGatewayModel) => Promise<string | undefined>>('imageOptions')
