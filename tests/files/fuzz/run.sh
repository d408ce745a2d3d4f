#!/usr/bin/env bash
# Fuzzes our readers of files that others may have made, with libFuzzer. What it finds belongs in the tests as a case.
#   run.sh notes [SECONDS]   the notes from which an unfinished recording is repaired
#   run.sh jux [SECONDS]     .JUX recordings and their database
#   run.sh clip [SECONDS]    animation clips
#   run.sh edl [SECONDS]     edit decision lists
#   run.sh frames [SECONDS]  parameter sets and slice headers of H.264 and H.265
#   run.sh structure [SECONDS]  the search for the index of a damaged MP4 file
target=${1:?notes, jux, clip, edl, frames or structure} seconds=${2:-}
source "$(dirname "$0")/../../support/fuzzing.sh"
declare -A sources=(
  [notes]="engine/repair/{noted_packets,mp4_repair}.cpp engine/containers/sample_notes.cpp"
  [jux]="engine/file/*.cpp engine/source/{demuxer,packet_form}.cpp engine/records/records.cpp"
  [clip]="companions/animation/clip_file.cpp platform/ini_file.cpp"
  [edl]="files/editing/*.cpp platform/ini_file.cpp"
  [frames]="engine/syntax/*.cpp engine/bitstream.cpp"
  [structure]="engine/repair/mp4_repair.cpp engine/file/file_bytes.cpp companions/mp4/boxes.cpp")
build_fuzzer "$target" $(eval ls "${sources[$target]}" | grep -v _exports) "tests/files/fuzz/${target}_fuzzer.cpp"

corpus=build-fuzz/$target/corpus
video() { ffmpeg -v error -y -f lavfi -i testsrc=size=16x16:rate=5 -t 2 -c:v libx264 -pix_fmt yuv420p -g 5 "$@"; }
if [ $target = notes ]; then
  sample='OrvaTrk1\1\0\0\0\0\0\0\0H264\20\0\0\0\20\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\71\100'
  for frame in 1 2; do
    sample+="\\0\\0\\0\\3\\145\\210\\200OrvN\\0\\1\\0\\0\\7\\0\\0\\0\\0\\0\\0\\0\\$frame\\0\\0\\0\\0\\0\\0\\0"
  done
  printf "$sample" >"$corpus/seed"
elif [ $target = jux ]; then
  video -movflags frag_keyframe+empty_moov -f mp4 "$corpus/seed.mp4"
  rm -f "$corpus/seed.db3"
  python3 -c "
import sqlite3
columns = 'stop video_streams audio_streams video_codec width height frame_rate audio_format channels bits_per_sample sample_rate'
sqlite3.connect('$corpus/seed.db3').executescript('PRAGMA page_size=512; CREATE TABLE recordings ('
  'path TEXT NOT NULL UNIQUE, number INTEGER PRIMARY KEY, is_being_written INTEGER, start INTEGER, ' +
  columns.replace(' ', ',') + '); INSERT INTO recordings (path, number, start, stop) VALUES (\"/dev/null\", 7, 1, 2)')"
elif [ $target = frames ]; then
  for coder in cabac vlc; do video -frames:v 9 -bf 2 -x264-params open-gop=1 -coder $coder -f h264 "$corpus/h264-$coder"; done
  video -frames:v 3 -c:v libx265 -x265-params log-level=none:ctu=16 -f hevc "$corpus/h265"
elif [ $target = structure ]; then
  for name in plain.mp4 fragments.mp4; do
    video -bsf:v filter_units=remove_types=6 $([ $name = plain.mp4 ] || echo -movflags frag_keyframe+empty_moov) \
      "build-fuzz/structure/$name"
    cp "build-fuzz/structure/$name" "$corpus/whole-$name"
    (head -c 700 "build-fuzz/structure/$name" && tail -c +740 "build-fuzz/structure/$name") >"$corpus/shorter-$name"
  done
elif [ $target = clip ]; then
  cp examples/picture_in_picture.ini "$corpus"
else
  video "build-fuzz/edl/clip.mp4"
  printf '[OUTLINE]\nMODE=0\nSEGMENT.COUNT=2\n[SEGMENT.0]\nSOURCE.FILE.NAME=clip.mp4\nSTOP.TIME=1\n[SEGMENT.1]\nSOURCE.FILE.NAME=clip.mp4\nTIME.UNIT=1\nSTART.TIME=2\nSTOP.TIME=4\n' >"$corpus/cut"
  printf '[OUTLINE]\nMODE=1\nSEGMENT.COUNT=1\nSOURCE.FILE.NAME=clip.mp4\n[SEGMENT.0]\nSOURCE.FILE.NAME=clip.mp4\nDURATION=1\n' >"$corpus/insert"
fi
fuzz "$target" "$seconds"
