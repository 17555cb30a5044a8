import { getWorkspaceRun, hasWorkspaceRun } from './workspaces/run.ts'

const refuse = (): never => {
  throw new Error('The workspace has not started yet')
}

/** Stands for what only a started workspace has. Whoever uses it is told so. */
export const notStarted = <Value extends object>(): Value => new Proxy({} as Value, { get: refuse })

/** The same services, which refuse until the workspace has started: procedures stand in the router before that. */
export const onceStarted = <Services extends object>(services: Services): Services =>
  new Proxy(services, {
    get: (of, member) => (hasWorkspaceRun() && getWorkspaceRun().kind === 'started' ? (Reflect.get(of, member) as unknown) : refuse()),
  })
