import {
  parse,
  type CommandNode,
  type PipelineNode,
  type ScriptNode,
  type SimpleCommandNode,
  type StatementNode,
  type WordNode,
} from 'just-bash'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { CALLED_AS_WAIT, FG_COMMAND } from '../../commands/job-control/fg.ts'
import type { OutputRoute } from '../../launch/program-route.ts'
import { allScriptNodes, isSimpleCommand } from '../../script-nodes.ts'
import { RUNNERS } from './command-kinds.ts'
import {
  CALL_FUNCTION,
  EXPORTED_VARIABLE,
  IS_PROGRAM_COMMAND,
  LOOK_UP_COMMAND,
  MAY_WRITE_COMMAND,
  PREPARE_COMMAND,
  REWRITE_COMMAND,
  RUN_COMMAND,
  STATUS_COMMAND,
  stageMark,
} from './run-words.ts'
import { spellXargs } from './spelling.ts'
import { literal, literalTextOf, type WordPart } from './syntax.ts'

// The interpreter finds commands only by name, runs the stages of a pipeline one after another, and keeps everything that passes between
// them in memory. So before it runs a script, each call of a program is rewritten as a call of one special command. Neighboring programs in
// a pipeline become arguments of the same call.

export type CommandKind =
  /** Run by the shell itself. */
  | 'shell'
  /** Run by the shell itself, unless it is next to a program in a pipeline. Then the program with the same name is used. */
  | 'filter'
  /** A program, or a command of the app that runs one. */
  | 'program'
export type KindOf = (name: string, args?: readonly WordNode[]) => CommandKind

// Written as two commands joined by `&&`, so that a failure doesn't end a script that stops at the first one.
const KEEP_STATUS = `${STATUS_COMMAND} $? "\${PIPESTATUS[@]}" && ${STATUS_COMMAND}`
const GIVE_STATUS = `${STATUS_COMMAND} && ${STATUS_COMMAND}`

/**
 * The app's program takes its input as a text to save or send. So it only gets what is given to that very command, not what is left of the
 * input of a loop, a group, a function or a script around it.
 */
const APP_PROGRAM = 'tesselwick'

/**
 * Runs a command that is named by a variable or a function. This happens in the shell itself, since it may be one of the shell's own
 * commands. It returns failures explicitly. The interpreter would take them for the end of a script, even if the script checks the result.
 */
const CALL_SOURCE = `${CALL_FUNCTION}() {
  ${KEEP_STATUS}
  local tesselwick_mark="$1" tesselwick_name="$2"; shift 2
  if declare -F "$tesselwick_name" > /dev/null || ! ${IS_PROGRAM_COMMAND} "$tesselwick_name"
  then
    if [[ $tesselwick_name == ${APP_PROGRAM} && $tesselwick_mark == *,none,* ]]
    then "$tesselwick_name" "$@" <<< '' || return $?
    else ${GIVE_STATUS}; "$tesselwick_name" "$@" || return $?
    fi
  else ${RUN_COMMAND} "$tesselwick_mark" "$tesselwick_name" "$@" || return $?
  fi
}`
let callFunction: StatementNode[] | undefined
const [keepStatus] = parse(KEEP_STATUS).statements
const [giveStatus] = parse(GIVE_STATUS).statements
const lastStatus: WordNode = { type: 'Word', parts: [{ type: 'ParameterExpansion', parameter: '?', operation: null }] }

type Around = {
  /** Whether something other than the agent reads the output. */
  isUsed: boolean
  /** Whether the script checks the result, so that a failure doesn't end a script that stops at the first one. */
  isChecked: boolean
  kindOf: KindOf
  functions: ReadonlySet<string>
  /** Whether functions may come from a file or text that is only read while the script runs. */
  mayLearnFunctions: boolean
}

/** The script in the form that the interpreter can run. */
export function rewriteScript(script: ScriptNode, kindOf: KindOf): ScriptNode {
  callFunction ??= parse(CALL_SOURCE).statements
  const { statements, ...rest } = rewriteWithin(script, kindOf)
  return { ...rest, statements: [...callFunction, ...statements] }
}

/** Does the same for a text that such a script reads. The text may start by checking the status of the command before it. */
export function rewriteWithin(script: ScriptNode, kindOf: KindOf): ScriptNode {
  const functions = new Set<string>()
  let mayLearnFunctions = false
  for (const node of allScriptNodes(script)) {
    if (node.type === 'FunctionDef') functions.add(String(node['name']))
    if (isSimpleCommand(node) && ['source', '.', 'eval'].includes(literalTextOf(node.name) ?? '')) mayLearnFunctions = true
  }
  return rewrite(script, { isUsed: false, isChecked: false, kindOf, functions, mayLearnFunctions })
}

function rewrite<Node>(node: Node, around: Around): Node {
  if (Array.isArray(node)) return node.map((each: unknown) => rewrite(each, around)) as Node
  if (!isRecord(node)) return node
  if (node['type'] === 'Statement') {
    const { pipelines } = node as unknown as StatementNode
    const isChecked = (index: number) => index < pipelines.length - 1 || pipelines[index].negated
    return { ...node, pipelines: pipelines.map((each, index) => rewritePipeline(each, { ...around, isChecked: isChecked(index) })) }
  }
  const takesOutput = node['type'] === 'CommandSubstitution' || node['type'] === 'ProcessSubstitution' || node['type'] === 'FunctionDef'
  return rewriteMembers(node, takesOutput ? { ...around, isUsed: true } : around)
}

const rewriteMembers = <Node extends object>(node: Node, around: Around): Node =>
  Object.fromEntries(Object.entries(node).map(([name, value]) => [name, rewrite(value, around)])) as Node

function rewritePipeline(pipeline: PipelineNode, around: Around): PipelineNode {
  const { commands, pipeStderr } = pipeline
  const stages = commands.map((command, index): StageNode => {
    const isLast = index === commands.length - 1
    const isUsed = around.isUsed || !isLast
    const isFed = index > 0 || takesInput(command)
    if (command.type !== 'SimpleCommand') {
      const sendsElsewhere =
        'redirections' in command && command.redirections.some(({ fd, operator }) => fd !== 2 && operator.includes('>'))
      return { command: rewriteMembers(command, { ...around, isUsed: isUsed || sendsElsewhere }) }
    }
    const given = rewriteMembers(command, around)
    const own = !isFed && runsAppProgram(given) ? { ...given, redirections: [...given.redirections, NO_INPUT] } : given
    const name = literalTextOf(own.name)
    if (name === undefined) return { command: own, isFed, isUsed }
    if (around.functions.has(name)) return { command: own, name, kind: 'shell' }
    const kind = around.kindOf(name, own.args)
    // A device may be endless, and the interpreter's own commands first read everything.
    const readsDevice = kind === 'filter' && own.args.some((arg) => literalTextOf(arg)?.startsWith('/dev/'))
    return { command: own, isFed, isUsed, name, kind: readsDevice ? 'program' : kind }
  })
  const made: CommandNode[] = []
  const madePipeStderr: boolean[] = []
  for (let from = 0; from < stages.length;) {
    const run = programsFrom(stages, from, pipeStderr)
    const next = from + (run?.length ?? 1)
    const here = { ...around, isChecked: around.isChecked || next < stages.length }
    made.push(checkingTargets(run ? runCommand(run, here) : single(stages[from], here), here))
    from = next
    if (from < stages.length) madePipeStderr.push(run ? false : (pipeStderr?.[from - 1] ?? false))
  }
  return { ...pipeline, commands: made, ...(pipeStderr && { pipeStderr: madePipeStderr }) }
}

/** Commands that run another one with their own input. */
const PASS_INPUT_ON: ReadonlySet<string | undefined> = new Set(['command', 'env', 'exec', 'time', 'timeout'])
/** A name without arguments is that of a command which another one runs, with the input that it hands over. */
const runsAppProgram = ({ args, name }: SimpleCommandNode) =>
  args.length > 0 &&
  (literalTextOf(name) === APP_PROGRAM ||
    (PASS_INPUT_ON.has(literalTextOf(name)) && args.some((arg) => literalTextOf(arg) === APP_PROGRAM)))
/** An empty line, because the interpreter treats empty input as none at all. */
const NO_INPUT: SimpleCommandNode['redirections'][number] = {
  type: 'Redirection',
  fd: null,
  operator: '<<<',
  target: { type: 'Word', parts: [{ type: 'SingleQuoted', value: '' }] },
}
/** Whether something is connected to the command's own input. */
const takesInput = (command: CommandNode) =>
  'redirections' in command &&
  command.redirections.some(
    ({ fd, operator, target }) =>
      operator.startsWith('<') &&
      (fd ?? 0) === 0 &&
      !(target.type === 'Word' && !operator.startsWith('<<') && ['-', '/dev/null'].includes(literalTextOf(target) ?? '')),
  )

type StageNode = { command: CommandNode; isFed?: boolean; isUsed?: boolean; name?: string; kind?: CommandKind }
type Routed = { route: OutputRoute; files: WordNode[]; redirections: SimpleCommandNode['redirections'] }
type ProgramStage = Routed & { command: SimpleCommandNode; name: string }

/** The longest sequence of stages from here that can be joined. It must have at least two stages, and at least one program. */
function programsFrom(stages: StageNode[], from: number, pipeStderr: boolean[] | undefined): ProgramStage[] | undefined {
  const run: ProgramStage[] = []
  let hasProgram = false
  for (let index = from; index < stages.length; index++) {
    const { command, isFed, isUsed = false, kind, name } = stages[index]
    if (command.type !== 'SimpleCommand' || name === undefined || kind === 'shell' || kind === undefined) break
    const isLast = index === stages.length - 1
    const routed = routeOf(command, isUsed, pipeStderr?.[index] ?? false)
    if (isFed) routed.route.stdin = 'fed'
    const all = command.redirections
    const isInput = ({ operator }: (typeof all)[number]) => operator.startsWith('<') && operator !== '<&' && operator !== '<>'
    if (index > from && all.some(isInput)) break
    if (!isLast && (routed.redirections.some((each) => !isInput(each)) || all.some(sendsOutput))) break
    if (!command.assignments.every(isPlainAssignment)) break
    run.push({ command, name, ...routed })
    hasProgram ||= kind === 'program'
  }
  // If the sequence ends in the middle of the pipeline, its last stage writes to the shell's own command that follows.
  return hasProgram && run.length > 1 ? run : undefined
}

const isPlainAssignment = ({ append, array, value }: SimpleCommandNode['assignments'][number]) =>
  !append && !array && (value?.parts ?? []).every(({ type }) => ['Literal', 'SingleQuoted', 'DoubleQuoted', 'Escaped'].includes(type))

type Redirection = SimpleCommandNode['redirections'][number]
const sendsOutput = ({ fd, operator }: Redirection) => operator.startsWith('&>') || ((fd === null || fd === 1) && operator.includes('>'))
const FILE_SIGNS: Partial<Record<Redirection['operator'], string>> = { '<': '<', '>': '>', '>|': '>', '>>': '>>', '&>': '>', '&>>': '>>' }

/** Splits a command's redirections into those with which the program itself can be started, and those left to the shell. */
function routeOf({ redirections }: SimpleCommandNode, isUsed: boolean, pipesStderr: boolean, takesFiles = true): Routed {
  const route: OutputRoute = { stdout: isUsed ? 'used' : 'shown', stderr: pipesStderr ? 'with-stdout' : 'shown' }
  const routed: Routed = { route, files: [], redirections: [] }
  const hasOneOutput = redirections.filter(sendsOutput).length === 1
  for (const redirection of redirections) {
    const { fd, operator, target } = redirection
    const place = target.type === 'Word' ? literalTextOf(target) : undefined
    const sign = FILE_SIGNS[operator]
    const isFile = takesFiles && sign !== undefined && target.type === 'Word' && !redirection.fdVariable && !place?.startsWith('/dev/')
    if (fd === 2 && operator === '>' && place === '/dev/null') route.stderr = 'dropped'
    // `2>&1` refers to the output as it is at this point of the line.
    else if (
      fd === 2 &&
      operator === '>&' &&
      place === '1' &&
      routed.redirections.every((each) => !sendsOutput(each)) &&
      !sendsLater(redirections, redirection)
    )
      route.stderr = route.stdout === 'dropped' ? 'dropped' : 'with-stdout'
    else if (sendsOutput(redirection) && hasOneOutput && place === '/dev/null' && operator !== '>&') {
      route.stdout = 'dropped'
      if (operator.startsWith('&>')) route.stderr = 'dropped'
    } else if (isFile && (sign === '<' ? fd === null || fd === 0 : hasOneOutput && sendsOutput(redirection))) {
      routed.files.push({ type: 'Word', parts: [{ type: 'Literal', value: `${sign}=` }, ...target.parts.map(whole)] })
      if (sign !== '<') route.stdout = 'used'
      if (operator.startsWith('&>')) route.stderr = 'with-stdout'
    } else {
      routed.redirections.push(redirection)
      if (sendsOutput(redirection)) route.stdout = 'used'
    }
  }
  return routed
}

const sendsLater = (redirections: Redirection[], after: Redirection) =>
  redirections.slice(redirections.indexOf(after) + 1).some(sendsOutput)

/** A file name is a single word, even if a variable in it contains spaces. */
const whole = (part: WordPart): WordPart =>
  ['ArithmeticExpansion', 'CommandSubstitution', 'ParameterExpansion'].includes(part.type)
    ? ({ type: 'DoubleQuoted', parts: [part] } as WordPart)
    : part

function runCommand(run: ProgramStage[], around: Around): CommandNode {
  const { functions, mayLearnFunctions } = around
  const [first, last] = [run[0], run[run.length - 1]]
  const words = run.flatMap(({ command, files, name, route }) => [
    literal(stageMark(route, files.length + command.assignments.length)),
    ...files,
    ...command.assignments.map(assignmentWord),
    literal(name),
    ...command.args,
  ])
  const joined: SimpleCommandNode = {
    ...first.command,
    assignments: [],
    name: literal(RUN_COMMAND),
    args: words,
    redirections: first === last ? first.redirections : [...first.redirections, ...last.redirections],
  }
  if (!mayLearnFunctions) return joined
  // A function may have one of these names by the time it runs. In that case the shell runs the pipeline stage by stage.
  const names = run.map(({ name }) => name).filter((name) => /^[\w.+-]+$/.test(name) && !functions.has(name))
  if (names.length === 0) return joined
  const condition = parse(names.map((name) => `declare -F ${name} > /dev/null`).join(' || ')).statements
  return choice(
    condition,
    [
      deciding(
        run.map(({ command }) => command),
        around,
      ),
    ],
    [deciding([joined], around)],
  )
}

/** The interpreter's `if` passes no input on unless it is in a group. */
const choice = (condition: StatementNode[], body: StatementNode[], elseBody: StatementNode[]): CommandNode => ({
  type: 'Group',
  body: [
    keepStatus,
    statement([
      { type: 'If', clauses: [{ condition, body: [giveStatus, ...body] }], elseBody: [giveStatus, ...elseBody], redirections: [] },
    ]),
  ],
  redirections: [],
})

const statement = (...pipelines: CommandNode[][]): StatementNode => ({
  type: 'Statement',
  background: false,
  operators: pipelines.slice(1).map(() => ';'),
  pipelines: pipelines.map((commands) => ({ type: 'Pipeline', negated: false, commands })),
})

/** Ends a generated group. From inside a group, the interpreter doesn't notice that the script checks the result. */
const deciding = (commands: CommandNode[], { isChecked }: Around): StatementNode =>
  isChecked ? { ...statement(commands, [simple(':')]), operators: ['&&'] } : statement(commands)

const simple = (name: string, args: WordNode[] = []): SimpleCommandNode => ({
  type: 'SimpleCommand',
  assignments: [],
  name: literal(name),
  args,
  redirections: [],
})

function checkingTargets(command: CommandNode, around: Around): CommandNode {
  if (command.type === 'FunctionDef') return command
  const targets = command.redirections.flatMap(({ operator, target }) =>
    ['>', '>>', '>|', '&>', '&>>'].includes(operator) &&
    target.type === 'Word' &&
    isSteady(target) &&
    !/^\/dev\/(?:fd\/|std|(?:full|null|tty|zero)$)/.test(literalTextOf(target) ?? '')
      ? [target]
      : [],
  )
  return targets.length === 0
    ? command
    : choice([statement([simple(MAY_WRITE_COMMAND, targets)])], [deciding([command], around)], [deciding([simple('false')], around)])
}

const assignmentWord = ({ name, value }: SimpleCommandNode['assignments'][number]): WordNode => ({
  type: 'Word',
  parts: [{ type: 'Literal', value: `${name}=` }, ...(value?.parts ?? [])],
})

/** Names the variables set for a command that runs others. Otherwise the interpreter wouldn't count them as exported there. */
function namingVariables(command: SimpleCommandNode): SimpleCommandNode {
  const names: WordPart = { type: 'Literal', value: `${command.assignments.map(({ name }) => name).join(' ')} ` }
  const known: WordPart = { type: 'ParameterExpansion', parameter: EXPORTED_VARIABLE, operation: null }
  const value: WordNode = { type: 'Word', parts: [{ type: 'DoubleQuoted', parts: [names, known] }] }
  return {
    ...command,
    assignments: [...command.assignments, { type: 'Assignment', name: EXPORTED_VARIABLE, value, append: false, array: null }],
  }
}

function single({ command, isFed, isUsed = false, kind, name }: StageNode, around: Around): CommandNode {
  const { functions, mayLearnFunctions } = around
  if (command.type !== 'SimpleCommand' || !command.name) return command
  // Until the function is defined, the interpreter finds a program with that name by itself.
  if (name !== undefined && functions.has(name)) return command
  if (name === 'wait') return { ...command, name: literal(FG_COMMAND), args: [literal(CALLED_AS_WAIT), ...command.args] }
  if (name === 'eval') return { ...command, args: [quotedOutput(REWRITE_COMMAND, [lastStatus, ...command.args])] }
  const isLookup = name === 'type' || (name === 'command' && /^-[vV]/.test(literalTextOf(command.args[0] ?? null) ?? ''))
  if (isLookup) return after(LOOK_UP_COMMAND, command.args, command, around)
  if (name === 'source' || name === '.') return after(PREPARE_COMMAND, command.args.slice(0, 1), command, around)
  if (name !== undefined && kind !== 'program' && RUNNERS.has(name)) {
    const spelled = name === 'xargs' ? { ...command, args: spellXargs(command.args) } : command
    return command.assignments.length > 0 ? namingVariables(spelled) : spelled
  }
  if (name !== undefined && kind !== 'program') return command
  const isCalled = name === undefined || (mayLearnFunctions && !name.includes('/'))
  const { files, redirections, route } = routeOf(command, isUsed, false, !isCalled)
  if (isFed) route.stdin = 'fed'
  const args = [literal(stageMark(route, files.length)), ...files, command.name, ...command.args]
  // The command may turn out to be the shell's own, so the shell has to handle its output.
  if (isCalled) return { ...command, name: literal(CALL_FUNCTION), args }
  return { ...command, redirections, name: literal(RUN_COMMAND), args }
}

function quotedOutput(command: string, args: WordNode[]): WordNode {
  const body: ScriptNode = { type: 'Script', statements: [statement([simple(command, args)])] }
  return { type: 'Word', parts: [{ type: 'DoubleQuoted', parts: [{ type: 'CommandSubstitution', body, legacy: false }] }] }
}

/** Runs a generated command first. Its arguments are evaluated twice, which makes no difference unless they contain commands. */
const after = (first: string, args: WordNode[], command: SimpleCommandNode, around: Around): CommandNode =>
  args.every(isSteady)
    ? { type: 'Group', body: [keepStatus, statement([simple(first, args)]), giveStatus, deciding([command], around)], redirections: [] }
    : command

const CHANGES = new Set(['ArithmeticExpansion', 'AssignDefault', 'CommandSubstitution', 'ProcessSubstitution'])
const isSteady = (word: WordNode): boolean => !allScriptNodes(word).some(({ type }) => CHANGES.has(type))
