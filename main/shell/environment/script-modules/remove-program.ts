/**
 * The part of a bash script that asks the app to put what `names` lists into the trash. `asked` holds the other fields of the request. Then
 * `answers` has a letter for each name, or is empty if the app doesn't answer.
 */
export const ASK_REMOVAL = `# The characters that would end a text in JSON are escaped as in an address.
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
# The system follows links before it goes up by "..", and the app doesn't.
cd -P . 2> /dev/null
# If the folder is gone, bash calls it ".", which is another one for the app.
if [[ $PWD != /* ]]; then PWD=/dev/null; fi
list=
for name in "\${names[@]}"; do
  if [[ $name == *../* ]]; then
    slashes=\${name##*[!/]}
    name=\${name%"$slashes"}
    folder=$(CDPATH= cd -P -- "\${name%/*}" 2> /dev/null && pwd)
    if [[ $folder == /* ]]; then name=$folder/\${name##*/}$slashes; else name=..; fi
  fi
  escape "$name"
  list+=",\\"$escaped\\""
done
escape "$PWD"
IFS=/ read -r address token <<< "$TESSELWICK_REMOVALS"
if { exec 3<> "/dev/tcp/\${address%:*}/\${address#*:}"; } 2> /dev/null; then
  printf '%s\\n{"id":1,"request":{"folder":"%s",%s,"names":[%s]}}\\n' "$token" "$escaped" "$asked" "\${list#,}" >&3
  IFS= read -r answer <&3
  exec 3>&-
fi
answers= result='"result":"([a-z]*)"'
if [[ $answer =~ $result ]]; then answers=\${BASH_REMATCH[1]}; fi`

/**
 * The `rm` of the agent's programs. It first asks the app, which puts what is the person's into the trash, and leaves everything else to the
 * computer's own `rm`.
 */
export const REMOVE_PROGRAM = `#!/bin/bash
options=() names=()
while (($#)); do
  case $1 in
    --) names+=("\${@:2}"); break ;;
    -?*) options+=("$1") ;;
    *) names+=("$1") ;;
  esac
  shift
done
if [[ -z $TESSELWICK_REMOVALS ]] || ((\${#names[@]} == 0)); then exec -a rm /bin/rm "\${options[@]}" -- "\${names[@]}"; fi
given=" \${options[*]}"
is_recursive=' (-[a-zA-Z]*[rR]|--r)' asks=' (-[a-zA-Z]*[iI]|--i)' tells=' (-[a-zA-Z]*v|--verb)'
if [[ $given =~ $asks ]]; then
  echo "rm: nobody can answer here, so nothing was removed. Leave out -i." >&2
  exit 1
fi

asked='"recursive":false'
if [[ $given =~ $is_recursive ]]; then asked='"recursive":true'; fi
${ASK_REMOVAL}
if [[ -z $answers ]]; then
  echo "rm: the app doesn't answer, so nothing was removed." >&2
  exit 1
fi

left=() status=0
for at in "\${!names[@]}"; do
  name=\${names[at]}
  case \${answers:at:1} in
    t) if [[ $given =~ $tells ]]; then echo "removed '$name'"; fi ;;
    k)
      echo "rm: cannot remove '$name': Permission denied. Something in it may not be changed; remove the rest by name." >&2
      status=1
      ;;
    f)
      echo "rm: cannot remove '$name': It couldn't be moved to the trash. Is its folder read-only, the disk full, or its name not UTF-8?" >&2
      status=1
      ;;
    *) left+=("$name") ;;
  esac
done
if ((\${#left[@]})); then (exec -a rm /bin/rm "\${options[@]}" -- "\${left[@]}") || status=$?; fi
exit $status
`
