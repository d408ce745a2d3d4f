#!/usr/bin/env bash
# Fuzzes our readers of files that others may have made, with libFuzzer. What it finds belongs in the tests as a case.
#   run.sh notes [SECONDS]   the notes from which an unfinished recording is repaired
#   run.sh jux [SECONDS]     .JUX recordings and their database
#   run.sh clip [SECONDS]    animation clips
#   run.sh edl [SECONDS]     edit decision lists
#   run.sh frames [SECONDS]  what tells of frames of H.264, H.265 and AV1 whether they are whole and follow each other
#   run.sh structure [SECONDS]  the search for what is sound in damaged containers
target=${1:?notes, jux, clip, edl, frames or structure} seconds=${2:-}
source "$(dirname "$0")/../../support/fuzzing.sh"
declare -A sources=(
  [notes]="engine/repair/noted_samples.cpp engine/containers/sample_notes.cpp"
  [jux]="engine/file/*.cpp engine/source/{demuxer,packet_form}.cpp engine/records/records.cpp"
  [clip]="companions/animation/clip_file.cpp platform/ini_file.cpp"
  [edl]="files/editing/*.cpp platform/ini_file.cpp"
  [frames]="engine/syntax/*.cpp engine/repair/reference_count.cpp engine/bitstream.cpp"
  [structure]="engine/repair/{*_structure,avi_indexes,mp4_fragments,mp4_index,mp4_tables,repeated_bytes,stored_units}.cpp engine/file/file_bytes.cpp companions/mp4/boxes.cpp")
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
  # One block has each kind of residual, and several have neighbours.
  for size in 16x16 80x48; do
    for coder in cabac vlc; do
      video -s $size -frames:v 3 -bf 1 -coder $coder -f h264 "build-fuzz/frames/stream"
      (printf '\0' && cat build-fuzz/frames/stream) >"$corpus/h264-$size-$coder"
    done
    video -s $size -frames:v 3 -c:v libx265 -x265-params log-level=none:ctu=16 -f hevc "build-fuzz/frames/stream"
    (printf '\1' && cat build-fuzz/frames/stream) >"$corpus/h265-$size"
  done
  video -frames:v 3 -c:v libaom-av1 -cpu-used 8 -f obu "build-fuzz/frames/stream"
  (printf '\2' && cat build-fuzz/frames/stream) >"$corpus/av1"
elif [ $target = structure ]; then
  for name in a.mkv a.mp4 a.flv a.avi a.mpg; do
    video -bsf:v filter_units=remove_types=6 "build-fuzz/structure/$name"
    bytes=$(stat -c %s "build-fuzz/structure/$name")
    cp "build-fuzz/structure/$name" "$corpus/whole-$name"
    for change in -40 +400; do # bytes that are lost, or there twice
      (head -c $((bytes / 2)) "build-fuzz/structure/$name" && tail -c $((bytes / 2 $change)) "build-fuzz/structure/$name") \
        >"$corpus/$change-$name"
    done
  done
elif [ $target = clip ]; then
  cp examples/picture_in_picture.ini "$corpus"
else
  video "build-fuzz/edl/clip.mp4"
  printf '[OUTLINE]\nMODE=0\nSEGMENT.COUNT=2\n[SEGMENT.0]\nSOURCE.FILE.NAME=clip.mp4\nSTOP.TIME=1\n[SEGMENT.1]\nSOURCE.FILE.NAME=clip.mp4\nTIME.UNIT=1\nSTART.TIME=2\nSTOP.TIME=4\n' >"$corpus/cut"
  printf '[OUTLINE]\nMODE=1\nSEGMENT.COUNT=1\nSOURCE.FILE.NAME=clip.mp4\n[SEGMENT.0]\nSOURCE.FILE.NAME=clip.mp4\nDURATION=1\n' >"$corpus/insert"
fi
fuzz "$target" "$seconds"
