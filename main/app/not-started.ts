import { getWorkspaceRun, hasWorkspaceRun } from './workspaces/run.ts'

const refuse = (): never => {
  throw new Error('The workspace has not started yet')
}

/** A placeholder for services that only a started workspace has. Using it throws an error that says so. */
export const notStarted = <Value extends object>(): Value => new Proxy({} as Value, { get: refuse })

/** Wraps services so that they throw until the workspace has started. Procedures are registered before that. */
export const onceStarted = <Services extends object>(services: Services): Services =>
  new Proxy(services, {
    get: (of, member) => (hasWorkspaceRun() && getWorkspaceRun().kind === 'started' ? (Reflect.get(of, member) as unknown) : refuse()),
  })
