import type { TranscriptReads } from '../../transcript/transcript-reads.ts'
import { notStarted } from '../not-started.ts'

/** What procedures need of a workspace that has started. They stand in the router before that, and refuse until then. */
export type RouterServices = { transcriptReads: TranscriptReads }

const services: Partial<RouterServices> = {}

/** The workspace's start hands them in. */
export function installRouterServices(given: Partial<RouterServices>): void {
  Object.assign(services, given)
}

/** Stands for a service from the start on. */
export const lateService = <Name extends keyof RouterServices>(name: Name): RouterServices[Name] =>
  new Proxy({} as RouterServices[Name], {
    get: (_, member) => Reflect.get(services[name] ?? notStarted<RouterServices[Name]>(), member) as unknown,
  })
