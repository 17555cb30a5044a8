/*
 * Gives tests real programs to run and a temporary workspace to run them in. A started program
 * becomes a background run whose standard output is both kept for the result and forwarded live,
 * while its process tree is watched until it has settled. The workspace is a fresh folder that
 * stays until the caller closes it.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '@tesselwick/workspace/lib/workspace-config.ts'
import { collect, KeptStart } from '../launch/process/collect.ts'
import { currentShellOutputSink } from '../output/current-sink.ts'
import { LineForwarder } from '../output/forward-lines.ts'
import { startBackgroundRun, type BackgroundRun } from './background/background-run.ts'
import { watchSubprocessTree } from './process-trees.ts'

/** Runs a real program like the shell does: in its own process group, with streamed output, and monitored. */
export function startProgram(file: string, args: string[], callerSignal?: AbortSignal): BackgroundRun {
  return startBackgroundRun({
    callerSignal,
    command: [file, ...args].join(' '),
    run: async (signal) => {
      // Detached makes the child lead its own process group on POSIX systems. Its error output is
      // dropped, so results hold standard output only.
      const child = spawn(file, args, { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
      const exited = new Promise<number>((resolve) => {
        // Unlike exit, close waits until the output streams are closed too. The code is null after
        // a signal, which counts as 1 here.
        child.on('close', (code) => resolve(code ?? 1))
      })
      const settle = watchSubprocessTree({ pid: child.pid, signal })
      const kept = new KeptStart(10_000_000)
      // Outside a shell call there may be no sink, and then live lines go nowhere.
      const live = new LineForwarder(currentShellOutputSink() ?? (() => {}))
      await collect({ stream: child.stdout, exited, take: (chunk) => (kept.write(chunk), live.write(chunk)) })
      await live.end()
      const exitCode = await exited
      // The run completes only after the watched tree has settled, not as soon as the child is
      // gone.
      await settle()
      return { exitCode, output: kept.collected().bytes.toString() }
    },
  })
}

/** Opens a workspace that only has work folders, and returns one of its chats with a session. */
export function openChat(name = '2026-07-03-cafe-x7k2qd') {
  const root = mkdtempSync(path.join(tmpdir(), 'background-'))
  const captureException = () => {}
  // Only these two settings exist; code that reads another one gets undefined despite the cast.
  setWorkspaceConfig({ workFoldersDir: root, captureException } as Partial<WorkspaceConfig> as WorkspaceConfig)
  const toolOutput = path.join(root, name, 'tool-output')
  mkdirSync(toolOutput, { recursive: true })
  return {
    chatId: name as ChatId,
    sessionId: StoreId.newSessionId(),
    root,
    toolOutput,
    // With force, closing a second time doesn't throw.
    close: () => rmSync(root, { recursive: true, force: true }),
  }
}
