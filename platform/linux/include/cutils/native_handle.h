#pragma once

// Descriptors and numbers that travel together: first numFds descriptors, then numInts numbers.
typedef struct native_handle {
    int version;  // size of this record
    int numFds;
    int numInts;
    int data[0];
} native_handle_t;

extern "C" {

native_handle_t* native_handle_create(int numFds, int numInts);
native_handle_t* native_handle_clone(const native_handle_t* handle);  // with descriptors of its own
int native_handle_close(const native_handle_t* handle);               // the descriptors
int native_handle_delete(native_handle_t* handle);                    // the record alone

}  // extern "C"
