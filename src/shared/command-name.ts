/** What a command is called wherever it runs beside a chat: what the agent said that it is for, or else the command's first line. */
export const commandName = ({ command = '', explanation = '' }: { command?: string; explanation?: string }): string =>
  (explanation.trim() || command.trim()).split('\n', 1)[0] || 'Command'
