import { ASK_REMOVAL } from './remove-program.ts'

/**
 * The `mv` of the agent's programs. What it would replace goes to the trash first if it is the person's. Whoever renames hundreds of photos
 * by their date gives some of them the same name, and too many are replaced for all to be copied for Undo.
 */
export const MOVE_PROGRAM = `#!/bin/bash
# \`places\` has where each name stands among what was given.
given=("$@") names=() places=() options= folder=
while (($#)); do
  case $1 in
    --)
      while shift && (($#)); do names+=("$1") places+=($((\${#given[@]} - $#))); done
      break
      ;;
    --target-directory=*) folder=\${1#*=} ;;
    -t | --target-directory) folder=$2; shift ;;
    -?*) options+=" $1" ;;
    *) names+=("$1") places+=($((\${#given[@]} - $#))) ;;
  esac
  shift
done
# These replace nothing, keep a copy of it, or are rare.
replaces_nothing=' (-[a-zA-Z]*[bintS]|--[be]|--no-c|--i|--su)' only_older=' (-[a-zA-Z]*u|--u)' no_folder=' (-[a-zA-Z]*T|--no-t)'
replaced=() replacing=() status=0
if [[ -n $TESSELWICK_REMOVALS && ! $options =~ $replaces_nothing ]]; then
  if [[ -z $folder ]] && ((\${#names[@]})); then
    last=\${names[\${#names[@]} - 1]}
    unset "names[\${#names[@]} - 1]"
    if [[ -d $last && ! $options =~ $no_folder ]]; then folder=$last; fi
  fi
  for index in "\${!names[@]}"; do
    name=\${names[index]}
    name=\${name%"\${name##*[!/]}"}
    at=\${folder:+$folder/\${name##*/}}
    at=\${at:-$last}
    if [[ ! -f $at || -L $at || -d $name || ! -e $name || $name -ef $at ]]; then continue; fi
    if [[ $options =~ $only_older && ! $name -nt $at ]]; then continue; fi
    around=./
    if [[ $name == */* ]]; then around=\${name%/*}/; fi
    if [[ ! -w $around ]]; then
      echo "mv: cannot move '$name' away from its folder, which is read-only, so nothing was moved. Copy it under a new name." >&2
      exit 1
    fi
    replaced+=("$at") replacing+=("\${places[index]}")
  done
fi
if ((\${#replaced[@]})); then
  left=\${#names[@]} names=("\${replaced[@]}") asked='"recursive":false,"isReplaced":true'
  ${ASK_REMOVAL}
  if [[ -z $answers ]]; then
    echo "mv: the app doesn't answer, so nothing was moved." >&2
    exit 1
  fi
  # The trash has the others already, so what replaces those must come.
  for index in "\${!replaced[@]}"; do
    if [[ \${answers:index:1} != [kf] ]]; then continue; fi
    at=\${replacing[index]}
    echo "mv: '\${given[at]}' was not moved, since '\${replaced[index]}' would be replaced and couldn't be moved to the trash." >&2
    unset "given[at]"
    left=$((left - 1)) status=1
  done
  if ((left == 0)); then exit 1; fi
fi
(exec -a mv /bin/mv "\${given[@]}") || status=$?
exit $status
`
