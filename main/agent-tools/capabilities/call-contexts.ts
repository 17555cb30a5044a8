import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { AnswerFiles, CallContext, CallScope, RequestSender, ShellPathFound } from '../../shell/contracts.ts'
import { handOverFolder } from '../../base/files/hand-over-folder.ts'
import { rm } from '../../base/files/own-data.ts'
import { answerFiles } from './answer-files.ts'
import { readableFile, type CallingShell } from './readable-file.ts'
import { chatsModel, readModelWindow } from './session-view.ts'

type Caller = { signal?: AbortSignal | undefined; shell?: CallingShell; files?: AnswerFiles; from?: RequestSender }

/**
 * Creates the contexts for the capability calls within one `bash` call. They share one reading of the chat's model and of what the model
 * sees, which nothing changes before that `bash` call returns.
 */
export function capabilityContexts(scope: CallScope, surface: CallContext['surface']): (caller?: Caller) => CallContext {
  const { chatId, layout, model, partId, remainingYieldMs = () => Infinity, role, runBrowser, sessionId } = scope
  let window: Promise<SessionMessage[] | undefined> | undefined
  let calling: Promise<AIGatewayModel> | undefined

  const modelWindow = () => (window ??= readModelWindow({ chatId, sessionId }))
  const callingModel = () => {
    const read = (calling ??= chatsModel(chatId))
    read.catch(() => {
      // Read again next time: the person may have chosen another model by then.
      if (calling === read) calling = undefined
    })
    return read
  }

  return ({ from, shell, files = answerFiles({ layout, shell }), signal = shell?.signal } = {}) => {
    let copies: Promise<string> | undefined
    return {
      asker: { chatId, sessionId, ...(partId && { partId }) },
      callingModel,
      chatId,
      files,
      modelWindow,
      async readableFile(name) {
        copies ??= handOverFolder()
        return readableFile(name, { folder: await copies, layout, shell })
      },
      async release() {
        try {
          if (copies) await rm(await copies, { force: true, recursive: true })
        } catch {
          // There was no room for copies, or something still holds one. The app's next start clears them away.
        }
      },
      remainingYieldMs,
      role,
      sessionId,
      surface,
      ...(layout && { layout }),
      ...(model && { model }),
      ...(signal && { signal }),
      ...(shell && {
        readShellFile: (name: string) => shell.fs.readFileBuffer(shell.fs.resolvePath(shell.cwd, name)),
        shellPath: (name: string) => lookAt(shell, name),
      }),
      ...(runBrowser && {
        browser: (args: string[], stdin?: string | Uint8Array) =>
          runBrowser({ args, ...(stdin !== undefined && { stdin }), ...(signal && { signal }), ...(from !== undefined && { from }) }),
      }),
    }
  }
}

async function lookAt({ cwd, fs }: CallingShell, name: string): Promise<ShellPathFound> {
  const path = fs.resolvePath(cwd, name)
  try {
    const { isDirectory, isFile } = await fs.stat(path)
    return { kind: isDirectory ? 'folder' : isFile ? 'file' : 'other', path }
  } catch {
    // The path is missing or closed to the agent, which isn't told which of the two.
    return { kind: 'none', path }
  }
}
