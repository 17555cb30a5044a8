/**
 * The agents' own `rm` or `mv`, for systems that don't report what programs change. It tells the app what it was asked to do, so that the
 * app can keep what will be gone, and then starts the computer's own.
 */
export const notedProgram = (name: 'mv' | 'rm'): string => `#!/bin/bash
if [[ -n $TESSELWICK_NOTES ]]; then
  # The characters that would end a text in JSON are escaped as in an address.
  escape() {
    escaped=\${1//%/%25} escaped=\${escaped//'"'/%22} escaped=\${escaped//'\\'/%5C}
    if [[ $escaped == *[[:cntrl:]]* ]]; then
      for code in {1..31}; do
        printf -v code %02X "$code"
        printf -v control "\\x$code"
        escaped=\${escaped//"$control"/%$code}
      done
    fi
  }
  list=
  for word; do
    escape "$word"
    list+=",\\"$escaped\\""
  done
  escape "$(pwd -P 2> /dev/null)"
  IFS=/ read -r address token <<< "$TESSELWICK_NOTES"
  if { exec 3<> "/dev/tcp/\${address%:*}/\${address#*:}"; } 2> /dev/null; then
    printf '%s\\n{"id":1,"request":{"program":"${name}","folder":"%s","args":[%s]}}\\n' "$token" "$escaped" "\${list#,}" >&3
    IFS= read -r _ <&3
    exec 3>&-
  fi
fi
exec -a ${name} /bin/${name} "$@"
`
