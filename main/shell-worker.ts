/*
 * Prepares the thread in which the agent's shells run: it hands over the app's handling of
 * programs and the runtime commands, and only then starts the loop on the port.
 */
import { parentPort } from 'node:worker_threads'
import { aroundPrograms } from '@tesselwick/shared/processes/start-program.ts'
import { programsOfApp } from './permissions/places/agents-places.ts'
import { runtimeCommands } from './runtimes/commands.ts'
import { broughtCommands } from './shell/brought-commands.ts'
import { startWorkerLoop } from './shell/worker/worker-loop.ts'

// The thread of the agent's shells.

if (!parentPort) throw new Error('This file runs as a worker of the main process')
aroundPrograms.from(programsOfApp).give()
broughtCommands.from(runtimeCommands).give()
startWorkerLoop(parentPort)
