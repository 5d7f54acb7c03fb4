#pragma once

#include <glib-object.h>
#include <utility>

namespace velith::shell {

namespace detail {

template <class Function>
struct Callback : Callback<decltype(&Function::operator())> {};

template <class Function, class Return, class... Arguments>
struct Callback<Return (Function::*)(Arguments...) const> {
    static Return call(gpointer, Arguments... arguments, gpointer function) {
        return (*static_cast<Function*>(function))(arguments...);
    }
};

} // namespace detail

// Runs the function at every such signal. It takes the signal's arguments without the object that sent it.
template <class Function>
void on(gpointer object, const char* signal, Function function) {
    g_signal_connect_data(
        object, signal, G_CALLBACK(&detail::Callback<Function>::call), new Function(std::move(function)),
        [](gpointer function, GClosure*) { delete static_cast<Function*>(function); }, GConnectFlags{});
}

} // namespace velith::shell
